import { asPlainObject } from "../../../shared/json/values";
import { parseJsonBytes } from "./json-bytes";
import type { LivePluginContent } from "./live-content";

/** The code of a live plug-in, as somebody reads it who decides about it. */
export function liveCodeText({ javascript, css }: Pick<LivePluginContent, "javascript" | "css">): string {
  return css === "" ? javascript : `${javascript}\n/* Styles */\n${css}`;
}

/** All of a live plug-in line by line, for whoever compares two of them. */
export function liveText(content: Pick<LivePluginContent, "manifest" | "javascript" | "css">): string {
  return `${JSON.stringify(content.manifest, null, 2)}\n\n${liveCodeText(content)}`;
}

/** The same of a stored one, whose file is a single line. Null for bytes that are no live plug-in. */
export function storedLiveText(bytes: Uint8Array): string | null {
  const stored = asPlainObject(parseJsonBytes(bytes)) as unknown as LivePluginContent;
  return typeof stored.javascript === "string" && typeof stored.css === "string" ? liveText(stored) : null;
}
