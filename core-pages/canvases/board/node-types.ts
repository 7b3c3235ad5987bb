import type { ComponentType } from "react";
import type { CanvasNodeComponentProps } from "../contracts/node-data";

/** What draws each type of node. A type without a line, as of a later version, shows as a plain card. */
export const NODE_COMPONENTS: Readonly<Record<string, ComponentType<CanvasNodeComponentProps>>> = {};
