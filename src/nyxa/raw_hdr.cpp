/*
 * Sets up the state of a fusion from the first `_fnum` exposures, taking the darkest from the
 * front and the reference from the end of that range, so the caller has to pass them sorted.
 */
#include "nyxa/raw_hdr.h"

#include "base/log.h"
#include "base/mat.h"

namespace nyxe {

RAW_HDR::RAW_HDR(const std::vector<_tag_RAWImage>& hdrArray, int _fnum, int _ai_workmode, int _demosaic_mode,
                 const faceInfo& _face_info, const effect_param& _eparam)
    : demosaic_mode(_demosaic_mode), ai_workmode(_ai_workmode), face_info(_face_info), eparam(_eparam) {
    QV_ASSERT(_fnum > 0);
    QV_ASSERT(std::ssize(hdrArray) >= _fnum);
    const _tag_RAWImage& darkest = hdrArray[0];
    const _tag_RAWImage& reference = hdrArray[static_cast<std::size_t>(_fnum) - 1];
    fusion_num = _fnum;
    ref_id = _fnum - 1;
    width = darkest.width;
    height = darkest.height;
    thumb_w = width / thumb_scale;
    thumb_h = height / thumb_scale;
    bayer = darkest.bayer;
    bits = darkest.depth;
    first_total_gain = darkest.totalGain;
    ref_total_gain = reference.totalGain;
    ref_adrc_gain = reference.adrc_gain;
    ref_lux_index = reference.luxIndex;
    // Until they are aligned, exposures count as unmoved and wholly valid: with a 4000 x 3000
    // frame the crop starts as 0, 0, 1000, 750.
    for (int i = 0; i < _fnum; ++i) {
        const _tag_RAWImage& exposure = hdrArray[static_cast<std::size_t>(i)];
        raws.push_back(as_mat(exposure));
        ev.push_back(exposure.ev);
        homo_matrix.push_back(kIdentity);
        crop_rects.push_back({0, 0, thumb_w, thumb_h});
    }
}

} // namespace nyxe
