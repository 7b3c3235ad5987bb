import { asPlainObject } from "../../../../shared/json/values";
import { parseJsonBytes } from "./json-bytes";
import type { LivePluginContent } from "./live-content";

/** The code of a live plug-in, as somebody reads it who decides about it. */
export function liveCodeText({ javascript, css }: Pick<LivePluginContent, "javascript" | "css">): string {
  return css === "" ? javascript : `${javascript}\n/* Styles */\n${css}`;
}

/**
 * What a stored live plug-in holds, line by line: its file is a single one. Null for bytes that are no such plug-in.
 */
export function storedLiveText(bytes: Uint8Array): string | null {
  const { manifest, javascript, css } = asPlainObject(parseJsonBytes(bytes));
  if (typeof javascript !== "string" || typeof css !== "string") return null;
  return `${JSON.stringify(manifest, null, 2)}\n\n${liveCodeText({ javascript, css })}`;
}
