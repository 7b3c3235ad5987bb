import type { EditorState } from "@codemirror/state";
import type { MenuTrigger } from "../contracts/autocomplete-menu";

/** "{=" and what follows it up to the caret, unless a backslash makes it plain text. */
export function matchPropertyTokenTrigger({ selection, doc }: EditorState): MenuTrigger | null {
  const { main } = selection;
  if (!main.empty) return null;
  const line = doc.lineAt(main.head);
  const match = /(?<!\\)(\\*)\{=([^}\r\n]*)$/.exec(line.text.slice(0, main.head - line.from));
  if (!match || match[1]!.length % 2 === 1) return null;
  const query = match[2]!;
  return { from: main.head - query.length - 2, query };
}
