/**
 * The names of a mind map's nodes. A heading whose line carries an anchor of its own is "anchor:" and the anchor's
 * id; any other has a "transient:" name for as long as the map is open. Text below a heading is "preview:".
 */
export const MINDMAP_ROOT_ID = "map:root";
export const ANCHOR_PREFIX = "anchor:";
export const TRANSIENT_PREFIX = "transient:";
export const PREVIEW_PREFIX = "preview:";
/** Begins the key of what stands for the text hidden below a folded text node. */
export const COLLAPSED_SUMMARY_PREFIX = "map:summary:collapsed:";
