import { answerTasks } from "../../import/worker-task";
import { PluginHostError } from "../contracts/errors";
import { checkLivePluginSource } from "./source-check";
import { checkLiveCss } from "./style-check";

export interface LiveContentRequest {
  readonly pluginId: string;
  readonly javascript: string;
  readonly css: string;
}

answerTasks(({ pluginId, javascript, css }: LiveContentRequest): null => {
  checkLivePluginSource(javascript);
  const styles = checkLiveCss(css, { pluginId });
  if (styles.ok) return null;
  const [{ code, message, line }] = styles.issues as readonly [(typeof styles.issues)[number]];
  throw Object.assign(new PluginHostError(code, message), { place: `styles, line ${line ?? 1}` });
});
