import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { constants, gunzipSync } from "node:zlib";

/** The names of files that hold a word, in either way in which the browser stores texts, also if they are compressed. */
export function filesWith(word: string, folders: readonly string[]): readonly string[] {
  const plain = grep(`${word}|${[...word].join("\\x00")}`, folders);
  const packed = grep("\\x1f\\x8b\\x08", folders).filter((file) => unpacked(readFileSync(file)).includes(word));
  return [...new Set([...plain, ...packed])].map((file) => path.basename(file));
}

function grep(pattern: string, folders: readonly string[], tries = 5): readonly string[] {
  try {
    const found = execFileSync("grep", ["-rlaP", pattern, ...folders], { encoding: "utf8", env: { LC_ALL: "C" } });
    return found.trim().split("\n");
  } catch (error) {
    // It ends with 1 when there is none.
    if ((error as { status?: number }).status === 1) return [];
    // The browser may have thrown away a file of its own while it was being read.
    if (tries > 1) return grep(pattern, folders, tries - 1);
    throw error;
  }
}

/** All that begins as something compressed in a file, one after the other. */
function unpacked(bytes: Buffer): string {
  let text = "";
  for (
    let at = bytes.indexOf("\x1f\x8b\x08", 0, "latin1");
    at !== -1;
    at = bytes.indexOf("\x1f\x8b\x08", at + 1, "latin1")
  ) {
    try {
      text += gunzipSync(bytes.subarray(at), { finishFlush: constants.Z_SYNC_FLUSH }).toString("latin1");
    } catch {
      // Other bytes that only begin so.
    }
  }
  return text;
}
