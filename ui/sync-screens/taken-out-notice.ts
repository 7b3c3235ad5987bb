import { fileNameOf } from "../../shared/fs/paths";
import { compareText } from "../../shared/json/values";
import { showToast } from "../kit/toast";

/** Files of a folder leave it one after the other. */
const TOGETHER_MS = 1000;

/** The folder in which each file lies now. */
const waiting = new Map<string, string>();
let dismiss = () => {};
let timer: ReturnType<typeof setTimeout> | undefined;

/** Says that a file isn't for those who have the same folder, and where it lies now. */
export function tellTakenOut(path: string, folder: string): void {
  waiting.set(path, folder);
  clearTimeout(timer);
  timer = setTimeout(() => {
    dismiss();
    // It stays until somebody has read it, and names all of them until then.
    dismiss = showToast({
      ...describeTakenOut(waiting),
      duration: 0,
      onDismiss: ({ reason }) => reason !== "programmatic" && waiting.clear(),
    });
  }, TOGETHER_MS);
}

export function describeTakenOut(files: ReadonlyMap<string, string>) {
  const paths = [...files.keys()].sort(compareText);
  const places = [...new Set(files.values())].map((folder) => `“${folder}”`).join(" and ");
  return paths.length === 1
    ? { message: `“${fileNameOf(paths[0]!)}” goes to nobody else. It lies in ${places} now.` }
    : {
        message: `${paths.length.toLocaleString()} files go to nobody else. They lie in ${places} now.`,
        detail: { label: "Which?", text: paths.join("\n") },
      };
}
