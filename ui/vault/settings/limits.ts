// Bounds and defaults of single settings. The settings page takes its inputs' bounds from here.

export {
  VERSION_HISTORY_RETENTION_DAYS_DEFAULT,
  VERSION_HISTORY_RETENTION_DAYS_MAX,
  VERSION_HISTORY_RETENTION_DAYS_MIN,
} from "../../records/history/constants";

/** In rem; 0 lets lines run as wide as the pane. */
export const READABLE_LINE_WIDTH_MIN = 0;
export const READABLE_LINE_WIDTH_MAX = 120;
export const READABLE_LINE_WIDTH_DEFAULT = 36;

/** In pixels. */
export const BANNER_HEIGHT_MIN = 120;
export const BANNER_HEIGHT_MAX = 800;
export const BANNER_HEIGHT_DEFAULT = 200;

export const SEARCH_TABLE_PAGE_SIZE_MIN = 10;
export const SEARCH_TABLE_PAGE_SIZE_MAX = 500;
export const SEARCH_TABLE_PAGE_SIZE_STEP = 10;
export const SEARCH_TABLE_PAGE_SIZE_DEFAULT = 50;

/** How small text on a canvas may become on the screen when one zooms out: a part of its usual size. */
export const CANVAS_MINIMUM_FILENAME_SCALE_MIN = 0;
export const CANVAS_MINIMUM_FILENAME_SCALE_MAX = 2;
export const CANVAS_MINIMUM_FILENAME_SCALE_STEP = 0.05;
export const CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT = 0.6;
export const CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT = 0;

export { ARROW_PATH_STYLES as CANVAS_ARROW_PATH_STYLES } from "../../records/canvas/constants";
export const DEFAULT_CANVAS_ARROW_PATH_STYLE = "curved";

export const DEFAULT_INBOX_FOLDER = "inbox";

export const RECURRING_TASK_HISTORY_LIMIT_MIN = 1;
export const RECURRING_TASK_HISTORY_LIMIT_MAX = 5000;
export const RECURRING_TASK_HISTORY_LIMIT_DEFAULT = 365;

/** What the assistant uses until another model is chosen. The list of providers has to hold it. */
export const DEFAULT_MODEL_SELECTION = { provider: "anthropic", model: "claude-sonnet-4-5" } as const;
