import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import { parseFrontmatter } from "../note/text/frontmatter-reader";
import { UNSAVED_BASE_SOURCE, UNSAVED_SOURCE } from "../records/history/version-name";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  REFUSED_NOTES_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../vault/startup/device-keys";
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
  async takeMoved(data: Pick<VaultDataLayer, "getVersions">): Promise<readonly string[]> {
    const own = this.key();
    const places = Object.keys(this.store()).filter((key) => key.startsWith(REFUSED_NOTES_KEY_PREFIX) && key !== own);
    const moved: string[] = [];
    for (const place of places) {
      for (const noteId of this.read(place)) {
        // Mostly it is a note of another vault.
        const versions = await data.getVersions(noteId).catch(() => []);
        if (!versions.some(({ source }) => source === UNSAVED_SOURCE)) continue;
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
    return REFUSED_NOTES_KEY_PREFIX + (readDeviceKey(this.store(), ACTIVE_VAULT_KEY) ?? "");
  }
}

type NotesWithHistory = Pick<
  VaultDataLayer,
  "getVersions" | "getFile" | "readText" | "readVersionText" | "restoreVersion" | "restoreTrashEntry"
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
  const withoutFile: RefusedWords[] = [];
  for (const id of notes) {
    const versions = await data.getVersions(id).catch(() => null);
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
    else withoutFile.push({ ...words, title: await titleIn(data, id, unsaved.filename) });
  }

  const restore = async (words: readonly RefusedWords[]) => {
    for (const { id, version, base } of words) {
      try {
        // What others have written since stays.
        const change = base === undefined ? undefined : { from: base, carry: mergeBodies };
        if (data.getFile(id)) await data.restoreVersion(id, version, change);
        else await data.restoreTrashEntry({ kind: "orphan-version", id });
        if (words.length === 1) open(id);
      } catch (error) {
        showToast({ message: `The words could not be written: ${messageOf(error)}`, duration: 0 });
      }
    }
  };
  for (const [words, describe] of [
    [inFiles, describeInFiles],
    [withoutFile, describeWithoutFile],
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

/** The title by which a version knows its note; empty when it can't be read. */
async function titleIn(data: NotesWithHistory, id: string, version: string): Promise<string> {
  try {
    return String(parseFrontmatter(await data.readVersionText(id, version)).data.title ?? "");
  } catch {
    return "";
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
