import type { InkAcquisition } from "../contracts/acquisition";
import { createInkAcquisition } from "./acquisition";
import { INK_ENGINE } from "./ink-engine";

/** The way to the handwriting that this window edits. All pages and surfaces share it. */
export const inkAcquisition: InkAcquisition = createInkAcquisition({ engine: INK_ENGINE });
