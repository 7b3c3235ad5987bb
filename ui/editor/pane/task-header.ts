import { taskState } from "../../records/routines/task-state";
import { normalizeSearchDateContext } from "../../search/dates/context";
import type { HeaderDomain } from "./note-header";

const OVERDUE = { bg: "color-mix(in srgb, var(--color-danger) 14%, transparent)", color: "var(--color-danger)" };

/** What the header shows of tasks beyond their values: that an open one is late. */
export const taskHeader: HeaderDomain = {
  colors(key, value, { status }) {
    const isLate = key === "due" && taskState({ status, due: value }, normalizeSearchDateContext()) === "late";
    return isLate ? OVERDUE : null;
  },
};
