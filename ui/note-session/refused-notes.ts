import { messageOf } from "../../shared/error-message";
import { copyTextAction } from "../kit/copy-text-action";
import { showToast, type ToastOptions } from "../kit/toast";
import { parseFrontmatter } from "../note/text/frontmatter-reader";
import { UNSAVED_BASE_SOURCE, UNSAVED_SOURCE } from "../records/history/version-name";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import {
  type DeviceStore,
  REFUSED_NOTES_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";
import { mergeBodies } from "./merge-bodies";

/** The notes of the open vault whose files didn't take their last words. Their History has them, also after a crash. */
export class RefusedNotes {
  constructor(private readonly store: () => DeviceStore) {}

  add(noteId: string): void {
    const notes = this.read();
    if (!notes.includes(noteId)) this.write([...notes, noteId]);
  }

  /** The note's file has all of its text. */
  remove(noteId: string): void {
    const notes = this.read();
    if (notes.includes(noteId)) this.write(notes.filter((other) => other !== noteId));
  }

  /** Those that are left from an earlier start. Nobody hears of them twice. */
  take(): readonly string[] {
    const notes = this.read();
    if (notes.length > 0) this.write([]);
    return notes;
  }

  /** Those that the vault was left with in another place, from where its folder was moved. Their History came along. */
  async takeMoved(
    data: Pick<VaultDataLayer, "getVersions">,
    /** Whether a vault lies where it was, and may hear of its notes itself: this one is a copy then. */
    isThere: (vaultKey: string) => Promise<boolean> = async () => false,
  ): Promise<readonly string[]> {
    const own = this.key();
    const places = Object.keys(this.store()).filter((key) => key.startsWith(REFUSED_NOTES_KEY_PREFIX) && key !== own);
    const moved: string[] = [];
    for (const place of places) {
      for (const noteId of this.read(place)) {
        // Mostly it is a note of another vault.
        const versions = await data.getVersions(noteId, "also-shared").catch(() => []);
        if (!versions.some(({ source }) => source === UNSAVED_SOURCE)) continue;
        if (await isThere(place.slice(REFUSED_NOTES_KEY_PREFIX.length))) break;
        moved.push(noteId);
        const others = this.read(place).filter((other) => other !== noteId);
        this.write(others, place);
      }
    }
    return moved;
  }

  private read(key = this.key()): readonly string[] {
    try {
      const notes: unknown = JSON.parse(readDeviceKey(this.store(), key) ?? "[]");
      return Array.isArray(notes) ? notes.map(String) : [];
    } catch {
      return [];
    }
  }

  private write(notes: readonly string[], key = this.key()): void {
    writeDeviceKey(this.store(), key, notes.length > 0 ? JSON.stringify(notes) : null);
  }

  private key(): string {
    return REFUSED_NOTES_KEY_PREFIX + activeVaultKey();
  }
}

type NotesWithHistory = Pick<
  VaultDataLayer,
  | "workspaceContext"
  | "getVersions"
  | "getFile"
  | "readText"
  | "readVersionText"
  | "restoreVersion"
  | "restoreTrashEntry"
>;

/**
 * Offers the words that an earlier start couldn't write. `keep` is called for notes whose History can't be read now: the
 * next start has to look again.
 */
export async function offerRefusedWords(
  notes: readonly string[],
  data: NotesWithHistory,
  open: (noteId: string) => void,
  keep: (noteId: string) => void = () => {},
): Promise<void> {
  const inFiles: RefusedWords[] = [];
  const withoutFile: LeftWords[] = [];
  for (const id of notes) {
    const versions = await data.getVersions(id, "also-shared").catch(() => null);
    if (!versions) {
      keep(id);
      continue;
    }
    const unsaved = versions.find(({ source }) => source === UNSAVED_SOURCE);
    const title = data.getFile(id)?.title;
    if (!unsaved || (title && (await hasText(data, id, unsaved.filename)))) continue;
    const base = versions.find(
      ({ source, sessionId }) => source === UNSAVED_BASE_SOURCE && sessionId === unsaved.sessionId,
    );
    const words = { id, version: unsaved.filename, base: base?.filename };
    if (title) inFiles.push({ ...words, title });
    else withoutFile.push({ ...words, ...(await readWords(data, id, unsaved.filename)) });
  }
  // Where others have deleted a note or taken it away, nobody brings it back by this.
  const isOthers = data.workspaceContext.kind === "shared-workspace";
  if (isOthers && withoutFile.length > 0) showToast(describeTakenAway(withoutFile));

  const restore = async (words: readonly RefusedWords[]) => {
    for (const each of words) {
      const { id, version, base } = each;
      try {
        // What others have written since stays.
        const change = base === undefined ? undefined : { from: base, carry: mergeBodies };
        if (data.getFile(id)) await data.restoreVersion(id, version, change);
        else await data.restoreTrashEntry({ kind: "orphan-version", id });
        if (words.length === 1) open(id);
      } catch (error) {
        // As for a locked note whose password nobody has entered yet.
        showToast({
          message: `The words could not be written into “${each.title || "Untitled"}”: ${messageOf(error)}`,
          action: { label: "Try again", onClick: () => void restore([each]) },
          duration: 0,
        });
      }
    }
  };
  for (const [words, describe] of [
    [inFiles, describeInFiles],
    [isOthers ? [] : withoutFile, describeWithoutFile],
  ] as const) {
    if (words.length === 0) continue;
    const { label, ...said } = describe(words);
    showToast({ ...said, action: { label, onClick: () => void restore(words) }, duration: 0 });
  }
}

/** Somebody may have brought the words back since, as from the trash. */
async function hasText(data: NotesWithHistory, id: string, version: string): Promise<boolean> {
  try {
    const { content } = parseFrontmatter(await data.readVersionText(id, version));
    return (await data.readText(id)) === content;
  } catch {
    // Unread words are offered rather than forgotten.
    return false;
  }
}

/** A version's text, and the title by which it knows its note. Both are empty when it can't be read. */
async function readWords(
  data: NotesWithHistory,
  id: string,
  version: string,
): Promise<Pick<LeftWords, "title" | "text">> {
  try {
    const { data: header, content } = parseFrontmatter(await data.readVersionText(id, version));
    return { title: String(header.title ?? ""), text: content };
  } catch {
    return { title: "", text: "" };
  }
}

interface RefusedWords {
  readonly id: string;
  /** Of the note's History. */
  readonly version: string;
  /** The version that they were typed into, if that was kept as well. */
  readonly base: string | undefined;
  readonly title: string;
}

/** Those of a note that has no file any more. */
interface LeftWords extends RefusedWords {
  readonly text: string;
}

function describeInFiles(words: readonly RefusedWords[]) {
  if (words.length === 1) {
    const message = `What you typed last into “${words[0]!.title}” was not saved in its file. Its History has it.`;
    return { message, label: "Write it into the note" };
  }
  return {
    message: `What you typed last into ${words.length} notes was not saved in their files. Their History has it.`,
    detail: { label: "Which?", text: words.map(({ title }) => title).join("\n") },
    label: "Write it into the notes",
  };
}

function describeWithoutFile(words: readonly RefusedWords[]) {
  if (words.length === 1) {
    const [{ title }] = words as [RefusedWords];
    const note = title ? `“${title}”, in which you wrote,` : "A note that you wrote in";
    return { message: `${note} has lost its file. Its text is kept.`, label: "Bring it back" };
  }
  return {
    message: `${words.length} notes that you wrote in have lost their files. Their texts are kept.`,
    detail: { label: "Which?", text: words.map(({ title }) => title || "Untitled").join("\n") },
    label: "Bring them back",
  };
}

/** What somebody wrote in a note is theirs, wherever it has gone from a folder of others. */
function describeTakenAway(words: readonly LeftWords[]): ToastOptions {
  const isOne = words.length === 1;
  const text = isOne
    ? words[0]!.text
    : words.map(({ title, text: own }) => `${title || "Untitled"}\n\n${own}`).join("\n\n");
  const name = isOne && words[0]!.title ? `“${words[0]!.title}”, in which you wrote,` : "A note that you wrote in";
  return {
    message: isOne
      ? `${name} is no longer in this folder. Your text is kept on this device.`
      : `${words.length} notes that you wrote in are no longer in this folder. Your texts are kept on this device.`,
    detail: { label: isOne ? "Show it" : "Show them", text },
    action: copyTextAction(() => text),
    duration: 0,
  };
}
