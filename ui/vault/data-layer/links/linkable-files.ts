import type { LinkedNoteMeta } from "../../../note/links/records";
import { bareFileKey } from "../../index/file-names";
import { notePath } from "../../index/path-rules";
import type { VaultDataLayer } from "../internals";

/** The Markdown files that a link can name. Those without an id go by their `bareFileKey`. */
export function listLinkableFiles(data: Pick<VaultDataLayer, "listAllMeta" | "listBare">): readonly LinkedNoteMeta[] {
  const bare = data.listBare().map(({ title, subdir, filename }): LinkedNoteMeta => {
    return { id: bareFileKey(notePath({ subdir, filename })), title, subdir, filename };
  });
  return [...data.listAllMeta(), ...bare];
}
