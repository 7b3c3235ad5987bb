/*
 * The page gets the model manager without its two Hugging Face members.
 */
import type { LocalModelManagerPort } from "../ai/local/ports";

export type LocalModelsBridge = Omit<LocalModelManagerPort, "inspectHuggingFaceLink" | "addFromHuggingFace">;
