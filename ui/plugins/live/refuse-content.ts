import { PluginHostError } from "../contracts/errors";
import { checkLivePluginSource } from "./source-check";
import { checkLiveCss } from "./style-check";

export interface LiveContentRequest {
  readonly pluginId: string;
  readonly javascript: string;
  readonly css: string;
}

/** Fails with the first thing that no live plug-in may hold, and says where it stands. */
export function refuseLiveContent({ pluginId, javascript, css }: LiveContentRequest): void {
  checkLivePluginSource(javascript);
  const styles = checkLiveCss(css, { pluginId });
  if (styles.ok) return;
  const [{ code, message, line }] = styles.issues as readonly [(typeof styles.issues)[number]];
  throw Object.assign(new PluginHostError(code, message), { place: `styles, line ${line ?? 1}` });
}
