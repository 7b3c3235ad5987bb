import { localDateKey } from "../../routines/records/completion-inputs";
import type { HeaderDomain } from "./note-header";

const OVERDUE = { bg: "color-mix(in srgb, var(--color-danger) 14%, transparent)", color: "var(--color-danger)" };
const CLOSED: readonly unknown[] = ["done", "cancelled"];

/** What the header shows of tasks beyond their values: that an open one is late. */
export const taskHeader: HeaderDomain = {
  colors(key, value, { status }) {
    const isLate = key === "due" && typeof value === "string" && value !== "" && !CLOSED.includes(status);
    return isLate && value.slice(0, 10) < localDateKey(Date.now()) ? OVERDUE : null;
  },
};
