/*
 * Turns a note's file into a sealed one and back, and reads and writes its text with a key from
 * the session. The methods that change a file take the note lock, look the note up again and read
 * the file inside it; what they seal is checked by opening it before it reaches the commit.
 * Reading also repairs: moved files, hidden files, property names and link titles are followed one
 * after the other and written back through the ordinary write. The header can be read without a
 * key, and its title wins over the sealed one.
 */
import { normalizePathSegments, withoutMarkdownEnding } from "../../../shared/fs/paths";
import {
  extractLinkDestinations,
  parseEmbedTarget,
  parseLocalLinkDestination,
} from "../../note/links/link-destinations";
import type { LinkBinding, LinkDestination } from "../../note/links/records";
import { recordFrom } from "../../note/properties/plain-data";
import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { isBuiltinNoteType } from "../../note/types/builtins";
import { declaredNoteType, declaredTypeOfMeta } from "../../note/types/type-names";
import {
  type LockedNotePayload,
  type LockerKey,
  openLockedNote,
  sealLockedNote,
} from "../../records/locked-notes/locked-note";
import { LockedNoteError } from "../../records/locked-notes/locked-note-error";
import {
  type ParsedLockedNote,
  parseLockedNoteFile,
  serializeLockedNoteFile,
} from "../../records/locked-notes/locked-note-file";
import { NoteLockedError } from "../data-layer/notes/note-files";
import { untilReplaced } from "../data-layer/writing/replacing";
import { canonicalPath, notePath } from "../index/path-rules";
import type { NoteMeta } from "../index/records";
import { isTemplate } from "../index/templates";
import { namesFile } from "../references/resolve-target";
import { wholePaths, writtenPath } from "../references/written-path";
import { ASSET_MOVES_KEY, followAssetMoves, nameInFull, readAssetMoves } from "./asset-moves";
import { followLinkTitles } from "./link-titles";
import { parseNoteText, revisionOf } from "./note-text";
import {
  type LockEligibility,
  LockEligibilityError,
  LockedNoteBusyError,
  LockedNoteConflictError,
  type LockedNoteReadResult,
  type LockedNotesPort,
  type LockedNoteText,
  type LockedNoteWriteOptions,
  type LockedNoteWriteRequest,
  type LockedNoteWriteResult,
  type LockRefusal,
  type WrittenNoteText,
} from "./ports";

/**
 * The text for "has-copy" ends in a colon because the path of the copy is put behind it.
 */
const REFUSALS: Readonly<Record<LockRefusal, string>> = {
  "already-locked": "This note is locked already.",
  "not-personal-workspace": "Notes of a shared folder can't be locked.",
  "built-in-type": "Only plain notes and notes of your own types can be locked.",
  template: "A template can't be locked.",
  "type-template": "This note is the template of a note type, so it can't be locked.",
  "has-sidecar": "This note holds blocks or a canvas that are stored beside it, so it can't be locked.",
  "in-conflict": "Two devices changed this note. Choose a version first, then lock it.",
  "has-copy": "A copy of this note would stay readable. Delete its file, then lock the note:",
  "open-in-editor": "Close the note before locking it.",
};

/**
 * Makes ordinary notes into locked ones and back, and reads and writes them while the locker is open. Whatever is
 * sealed is opened again and compared before it is written.
 */
export class LockedNoteService {
  constructor(
    private readonly port: LockedNotesPort,
    private readonly now: () => number,
  ) {}

  /**
   * The first reason that applies is the answer, so the order matters. "open-in-editor" has to
   * stay last: `lock` lets that one pass and checks it again later, and if it came earlier it
   * would hide a refusal that `lock` must throw.
   */
  async eligibility(noteId: string): Promise<LockEligibility> {
    const { port } = this;
    const meta = this.requireMeta(noteId);
    const type = declaredTypeOfMeta(meta);
    const refuse = (reason: LockRefusal, message = REFUSALS[reason]): LockEligibility => ({
      ok: false,
      reason,
      message,
    });
    if (meta.locked) return refuse("already-locked");
    if (!port.isPersonalWorkspace()) return refuse("not-personal-workspace");
    // "note" passes although it may count as built in; other built-in types are refused, and types
    // that aren't built in pass.
    if (type !== "note" && isBuiltinNoteType(type)) return refuse("built-in-type");
    if (isTemplate(meta)) return refuse("template");
    const path = notePath(meta);
    const templates = await port.typeTemplateRefs();
    // A type may refer to its template by title, id or path, with or without the Markdown ending,
    // so each of these is compared.
    if ([meta.title, meta.id, path, withoutMarkdownEnding(path)].some((name) => templates.has(name))) {
      return refuse("type-template");
    }
    if (await port.hasAttachedSidecar(meta)) return refuse("has-sidecar");
    if (port.isInConflict(meta)) return refuse("in-conflict");
    const copy = await port.findReadableCopy(noteId);
    if (copy !== null) return refuse("has-copy", `${REFUSALS["has-copy"]} ${copy}`);
    return port.isOpenInEditor(noteId) ? refuse("open-in-editor") : { ok: true };
  }

  /**
   * Answers whether the readable copies are gone. They are removed only after the sealed file is
   * committed and the note lock is released; if sealing throws, that step is never reached and the
   * copies stay.
   */
  async lock(noteId: string): Promise<{ readonly copiesRemoved: boolean }> {
    const { port } = this;
    const eligibility = await this.eligibility(noteId);
    if (!eligibility.ok && eligibility.reason !== "open-in-editor") {
      throw new LockEligibilityError(eligibility.reason, eligibility.message);
    }
    // No key id is given, since an ordinary note has no header yet that names one.
    const path = await this.withKey(undefined, (key) =>
      port.withNoteLock(noteId, async () => {
        // Time has passed since the eligibility check, so the note is looked up again under its
        // lock. If it was locked meanwhile, null leads to `copiesRemoved: true` without another
        // removal.
        const meta = this.requireMeta(noteId);
        if (meta.locked) return null;
        this.assertClosed(noteId, "Close the note before locking it.");
        port.assertMutable(meta);
        const file = notePath(meta);
        await port.copies.promise(noteId, file);
        await untilReplaced(file, () => this.sealFile(meta, key));
        // Only now, because `sealFile` collects these bindings to seal them with the text. Dropped
        // earlier, they would be missing from the payload, or lost if sealing failed.
        await port.dropLinkBindings(noteId);
        return file;
      }),
    );
    return { copiesRemoved: path === null || (await port.copies.remove(noteId, path)) };
  }

  /**
   * A note that isn't locked is left as it is, without an error.
   */
  async removeLock(noteId: string): Promise<void> {
    const { port } = this;
    if (!this.requireMeta(noteId).locked) return;
    // What moved or was renamed meanwhile is followed as a locked note is opened.
    await this.read(noteId);
    // The reading above stays outside this lock because it may call `write`, which takes the same
    // lock itself.
    await port.withNoteLock(noteId, async () => {
      const meta = this.requireMeta(noteId);
      if (!meta.locked) return;
      port.assertMutable(meta);
      this.assertClosed(noteId, "Close the note before removing its lock.");
      const linkBindings = await untilReplaced(notePath(meta), async () => {
        const text = await this.readText(meta);
        const { header, payload } = await this.open(text, meta);
        // Example: the sealed text says "Plan" and the header says "Trip". The text is patched to
        // "Trip" before it is written; with equal titles it goes to the file unchanged.
        const { frontmatter, content } = parseNoteText(payload.markdown);
        // A rename while the note was locked has changed the header alone.
        const markdown =
          frontmatter["title"] === header.title
            ? payload.markdown
            : patchNoteFile(payload.markdown, withFields(frontmatter, { title: header.title }), content);
        // The snapshot gets the sealed text as it was read, not the opened one, and is taken
        // before the file is replaced.
        await port.snapshot(noteId, meta, "remove-lock", text);
        await port.commit(noteId, meta, new TextEncoder().encode(markdown), text);
        return payload.linkBindings ?? [];
      });
      // The bindings were sealed with the text and dropped from the store by `lock`. They return
      // only after the commit, so a failed one leaves them in the payload alone.
      await port.restoreLinkBindings(linkBindings);
    });
  }

  /**
   * Opens the note and brings it up to date in four steps: moves, hidden files, property names,
   * link titles. Each step starts from `current`, which is what the file holds after the step
   * before, and writes only if it has something to change. A step whose write fails leaves
   * `current` as it was, so reading still succeeds.
   */
  async read(noteId: string): Promise<LockedNoteReadResult> {
    const { port } = this;
    const meta = this.requireLockedMeta(noteId);
    port.assertRead(meta);
    const path = notePath(meta);
    const { header, extraHeader, payload } = await this.open(await this.readText(meta), meta);
    const { linkBindings = [] } = payload;
    let current = { ...asShown(noteId, header.title, payload.markdown), linkBindings };

    const moves = readAssetMoves(extraHeader);
    if (moves.length > 0) {
      const followed = followAssetMoves(payload.markdown, moves, { notePath: path, assets: header.lockedAssets });
      const moved = { ...asShown(noteId, header.title, followed), linkBindings };
      // The text and the list of waiting moves change in one write. If it fails, both stay as they
      // were, so the next reading starts again from the same text with the same moves.
      current = await this.writeBack(noteId, current, moved, { clearAssetMoves: true });
    }
    const assets = header.lockedAssets;
    // Say the note shows `a/pic.png` as "pic.png", and a new `pic.png` elsewhere is now found
    // first. The link is then rewritten to name the note's own file in full.
    const hidden = await this.hiddenFiles(noteId, current.rawText, assets);
    const exact = nameInFull(current.rawText, hidden, { notePath: path, assets });
    if (exact !== current.rawText) {
      const named = { ...asShown(noteId, header.title, exact), linkBindings };
      // The list of files is passed on as it is, since only the way they are named has changed;
      // without it `write` would resolve them again.
      current = await this.writeBack(noteId, current, named, { lockedAssets: assets });
    }
    const text = await port.followPropertyNames(current.rawText);
    if (text !== current.rawText) {
      const named = { ...asShown(noteId, header.title, text), linkBindings };
      current = await this.writeBack(noteId, current, named, {});
    }
    // Null means that no link had to be rewritten. Otherwise the new bindings go along, so that
    // `write` stores exactly these instead of binding the links again.
    const renamed = followLinkTitles(noteId, current, port, this.now());
    if (renamed) {
      const options = { linkBindings: renamed.linkBindings };
      current = await this.writeBack(noteId, current, { ...current, ...renamed }, options);
    }
    // Asked for after the write-backs, which may have changed the file's time.
    const stat = await port.fs.stat(path);
    return {
      ...current,
      lockedAssets: header.lockedAssets,
      lastModified: stat?.modifiedAt ?? meta.lastModified,
      revision: await revisionOf(current),
    };
  }

  /**
   * Replaces the sealed text under the note lock. The id and title of the request are overruled, a
   * changed type is refused, and `written: false` means that the file already held this text.
   */
  write(
    noteId: string,
    request: LockedNoteWriteRequest,
    options: LockedNoteWriteOptions = {},
  ): Promise<LockedNoteWriteResult> {
    const { port } = this;
    const { expectedRevision, linkBindings, clearAssetMoves = false, isTyping = false } = options;
    return port.withNoteLock(noteId, async () => {
      const meta = this.requireLockedMeta(noteId);
      port.assertMutable(meta);
      return untilReplaced(notePath(meta), async () => {
        const text = await this.readText(meta);
        const locked = requireLocked(text, notePath(meta));
        const { header, extraHeader } = locked;
        return this.withKey(header.lockedKey, async (key) => {
          const payload = await openLockedNote(locked, key);
          const current = asShown(noteId, header.title, payload.markdown);
          // A function is given the text that the file holds now, under the lock, so it can't
          // build on an older reading.
          const wanted = typeof request === "function" ? request(current) : request;
          // A title in the request has no effect here: the header's title is written into the text
          // in its place.
          const frontmatter = withFields(wanted.frontmatter, { id: noteId, title: header.title });
          // The header repeats the type in the clear, so the sealed text may not come to say
          // another.
          if (declaredNoteType(frontmatter) !== header.type) {
            throw new Error("Changing a locked note's type requires removing the lock first.");
          }
          const markdown = patchNoteFile(wanted.madeFrom ?? payload.markdown, frontmatter, wanted.content);
          const revision = await revisionOf(asShown(noteId, header.title, markdown));
          if (expectedRevision !== undefined) {
            const stored = await revisionOf(current);
            // A stored text that already equals the wanted one is no conflict. If the caller read
            // r1 and the file now holds r2, wanting r2 passes, while wanting r3 throws.
            if (stored !== expectedRevision && stored !== revision) throw new LockedNoteConflictError();
          }
          // Bindings and waiting moves lie outside the markdown, so a request that gives either is
          // written even if the text is the same. A list of files alone doesn't cause a write.
          if (!linkBindings && !clearAssetMoves && markdown === payload.markdown) return { written: false, revision };

          const { [ASSET_MOVES_KEY]: _, ...others } = extraHeader;
          // The old text and its files let `resolveAssets` keep a link on the file that it already
          // meant.
          const before = { markdown: payload.markdown, assets: header.lockedAssets };
          // `before` matters only when the caller gives no list of its own.
          const lockedAssets = options.lockedAssets ?? (await this.resolveAssets(noteId, markdown, before));
          const sealed = await this.sealVerified(
            {
              header: { ...header, lockedAssets },
              extraHeader: clearAssetMoves ? recordFrom(Object.entries(others)) : extraHeader,
              payload: {
                markdown,
                linkBindings:
                  linkBindings ?? (await port.bindLinks(noteId, wanted.content, payload.linkBindings ?? [])),
              },
            },
            key,
          );
          // The previous sealed text is kept before it is replaced; if the snapshot throws, the
          // file stays untouched.
          await port.snapshot(noteId, meta, "locked-write", text, isTyping);
          await port.commit(noteId, meta, new TextEncoder().encode(sealed), text);
          return { written: true, revision };
        });
      });
    });
  }

  /** The note's text in a version of it, which is sealed as the note was then. */
  async openVersion(text: string): Promise<string> {
    // A version from before the lock doesn't parse as a locked note and is returned as it is. A
    // sealed one is opened with the key that its own header names, which need not be the one in
    // the note's present header.
    const locked = parseLockedNoteFile(text);
    return locked ? (await this.withKey(locked.header.lockedKey, (key) => openLockedNote(locked, key))).markdown : text;
  }

  /** Seals a text that a locked note had and that its file doesn't hold, as its file would be. */
  async sealText(noteId: string, markdown: string): Promise<string> {
    // Without a file there is no header to take over, so it is made from the text itself, with an
    // empty title if that has none. No earlier files are known either, so links mean what they
    // resolve to now.
    const { frontmatter } = parseNoteText(markdown);
    const { title } = frontmatter;
    const header = {
      id: noteId,
      type: declaredNoteType(frontmatter),
      title: typeof title === "string" ? title : "",
      lockedAssets: await this.resolveAssets(noteId, markdown),
    };
    return this.withKey(undefined, (key) => this.sealVerified({ header, payload: { markdown } }, key));
  }

  /** Another device has locked the note: what this one holds of it in the clear goes, too. */
  async handleRemoteLock(noteId: string, path: string): Promise<boolean> {
    try {
      // The file is read first, because the clear copies may go only once a whole sealed note is
      // in its place.
      const locked = parseLockedNoteFile(decode(await this.port.fs.read(path)));
      // The id must match, and a ciphertext shorter than MIN_ENVELOPE counts as cut short: a
      // length of 27 is refused, 28 is accepted.
      const isWhole = locked?.header.id === noteId && (!locked.ciphertext || locked.ciphertext.length >= MIN_ENVELOPE);
      return isWhole && (await this.port.copies.remove(noteId, path));
    } catch {
      // A failed read, bytes that aren't UTF-8 and a failed removal all answer false, so the
      // caller can't tell them apart.
      return false;
    }
  }

  /**
   * Expects the note lock and a key that stays filled until it is done; `lock` provides both.
   */
  private async sealFile(meta: NoteMeta, key: LockerKey): Promise<void> {
    const { port } = this;
    const text = await this.readText(meta);
    const { frontmatter, content } = parseNoteText(text);
    // The bindings go into the payload because `lock` drops the stored ones afterwards.
    const linkBindings = await port.bindLinks(meta.id, content, await port.collectLinkBindings(meta.id));
    const header = {
      id: meta.id,
      type: declaredNoteType(frontmatter),
      title: meta.title,
      lockedAssets: await this.resolveAssets(meta.id, text),
    };
    const sealed = await this.sealVerified({ header, payload: { markdown: text, linkBindings } }, key);
    // Unlike in `write`, no snapshot comes first: the text is still in the clear here, and a
    // snapshot would be one more readable copy.
    await port.commit(meta.id, meta, new TextEncoder().encode(sealed), text);
  }

  /** Nothing is written that couldn't be read again. */
  private async sealVerified(input: Parameters<typeof sealLockedNote>[0], key: LockerKey): Promise<string> {
    const text = await sealLockedNote(input, key);
    // A text that doesn't parse gives null, which ends in the error below just as a differing
    // markdown does.
    const parsed = parseLockedNoteFile(text);
    const opened = parsed && (await openLockedNote(parsed, key));
    if (opened?.markdown === input.payload.markdown) return text;
    throw new LockedNoteError("malformed", "The encrypted note could not be verified; nothing was written.");
  }

  /**
   * Gives back whichever text the file should now hold: `after` if the write went through, else
   * `before`. The revision of `before` is expected, so a change made since the reading isn't
   * overwritten but counts as a failure.
   */
  private async writeBack<Note extends LockedNoteText & { readonly linkBindings: readonly LinkBinding[] }>(
    noteId: string,
    before: Note,
    after: Note,
    options: LockedNoteWriteOptions,
  ): Promise<Note> {
    try {
      await this.write(noteId, after, { expectedRevision: await revisionOf(before), ...options });
      return after;
    } catch {
      // What is shown must be what the file holds. The next reading tries again.
      return before;
    }
  }

  private async open(
    text: string,
    meta: NoteMeta,
  ): Promise<Pick<ParsedLockedNote, "header" | "extraHeader"> & { readonly payload: LockedNotePayload }> {
    // Parsing comes before the key is asked for, since the header says which key is needed.
    const locked = requireLocked(text, notePath(meta));
    const payload = await this.withKey(locked.header.lockedKey, (key) => openLockedNote(locked, key));
    return { header: locked.header, extraHeader: locked.extraHeader, payload };
  }

  /**
   * Lends a key to `work` and wipes it afterwards, also on failure. `work` must not keep the key
   * for use after its promise has settled.
   */
  private async withKey<T>(keyId: string | undefined, work: (key: LockerKey) => Promise<T>): Promise<T> {
    const key = this.port.session.require(keyId);
    try {
      // The `await` is needed: with a bare return, `finally` would fill the key with zeros while
      // `work` is still using it.
      return await work(key);
    } finally {
      key.key.fill(0);
    }
  }

  /** The files of the vault that a text shows or links to. What it linked to before, it still means. */
  private async resolveAssets(noteId: string, markdown: string, before?: TextAndAssets): Promise<readonly string[]> {
    const found = new Set<string>();
    // Without an earlier text this set is empty, and each name counts as new.
    const known = new Set(before && filesNamedIn(before.markdown));
    for (const destination of filesNamedIn(markdown)) {
      const path = await this.port.resolveAssetPath(destination, noteId);
      // Example: "pic.png" meant `a/pic.png` and now resolves to `b/pic.png`. While `a/pic.png`
      // exists, only that is kept; if it is missing, both are listed. A name new to the text takes
      // `b/pic.png` alone.
      const own = before && known.has(destination) ? ownFileOf(destination, path, before.assets) : null;
      if (own !== null) found.add(own);
      // Without its own file, which may be on its way or have moved, the note shows the other one.
      if (path !== null && (own === null || !(await this.port.fs.stat(own)))) found.add(path);
    }
    return [...found];
  }

  /** Those of a note's files that its links don't find any more, since others of the same names have come. */
  private async hiddenFiles(noteId: string, markdown: string, assets: readonly string[]): Promise<ReadonlySet<string>> {
    const hidden = new Set<string>();
    // A note without files has nothing that could be hidden, so its text isn't even parsed.
    for (const destination of assets.length > 0 ? filesNamedIn(markdown) : []) {
      const path = await this.port.resolveAssetPath(destination, noteId);
      const own = path === null ? null : ownFileOf(destination, path, assets);
      // A file that is gone isn't hidden, and its links are left alone; naming it in full would
      // lead nowhere.
      if (own !== null && own !== path && (await this.port.fs.stat(own))) hidden.add(own);
    }
    return hidden;
  }

  private async readText(meta: NoteMeta): Promise<string> {
    const bytes = await this.port.fs.read(notePath(meta));
    try {
      // Only decoding is inside the `try`. An error from reading the file itself passes through
      // unchanged, for locked notes too.
      return decode(bytes);
    } catch (error) {
      throw meta.locked ? new LockedNoteError("malformed") : error;
    }
  }

  private assertClosed(noteId: string, message: string): void {
    if (this.port.isOpenInEditor(noteId)) throw new LockedNoteBusyError(message);
  }

  private requireMeta(noteId: string): NoteMeta {
    const meta = this.port.getMeta(noteId);
    if (!meta) throw new Error(`Note not found: ${noteId}`);
    return meta;
  }

  private requireLockedMeta(noteId: string): NoteMeta {
    const meta = this.requireMeta(noteId);
    if (!meta.locked) throw new Error(`Note is not locked: ${noteId}`);
    return meta;
  }
}

/**
 * A note as it was before a write: its text and the files recorded with it.
 */
interface TextAndAssets {
  readonly markdown: string;
  readonly assets: readonly string[];
}

/** What a text calls the files that it shows or links to. */
function filesNamedIn(markdown: string): readonly string[] {
  const { frontmatter, content } = parseNoteText(markdown);
  return [...extractLinkDestinations(content).map(writtenIn), ...filesInProperties(frontmatter)];
}

/**
 * The one of a note's files that a link in it means, though it may find another one by now. Null when none is called so,
 * or several are.
 */
function ownFileOf(destination: string, found: string | null, assets: readonly string[]): string | null {
  // If the file that the link finds belongs to the note, there is no doubt, even if others have
  // the same name.
  if (found !== null && assets.includes(found)) return found;
  const names = [...wholePaths(destination), parseLocalLinkDestination(destination)?.path ?? ""]
    .map((name) => canonicalPath(normalizePathSegments(name)).toLowerCase())
    .filter((name) => name !== "");
  // The slash in front of both makes whole path segments match, whatever their case: "pic.png"
  // fits `a/Pic.png` but not `a/mypic.png`.
  const own = assets.filter((path) => names.some((name) => `/${path}`.toLowerCase().endsWith(`/${name}`)));
  // With `a/pic.png` and `b/pic.png` in the list, "pic.png" fits both and gives null rather than a
  // guess.
  return own.length === 1 ? own[0]! : null;
}

function writtenIn({ destination, bindingSpec }: LinkDestination): string {
  return writtenPath(destination, bindingSpec);
}

/** The pictures and links of properties, such as a banner. */
function filesInProperties(frontmatter: NoteFrontmatter): string[] {
  // Lists are flattened by one level, so each entry of a list property is looked at like a single
  // value.
  return Object.values(frontmatter)
    .flat()
    .flatMap((value) => {
      if (typeof value !== "string") return [];
      // A value that is itself the name of a file is taken whole; any other text is searched for
      // links.
      if (namesFile(value)) return parseEmbedTarget(value)?.target ?? [];
      return extractLinkDestinations(value).map(writtenIn);
    });
}

/** Bytes of an envelope that holds nothing. */
const MIN_ENVELOPE = 28;

/** The bytes of a locked note's file under another title. It needs no key. */
export function retitledBytes(text: string, title: string): Uint8Array {
  // The title within the sealed text stays the old one. `asShown` covers it when reading, and the
  // next write or `removeLock` puts the new one into the text.
  const locked = requireLocked(text);
  return new TextEncoder().encode(serializeLockedNoteFile({ ...locked, header: { ...locked.header, title } }));
}

function requireLocked(text: string, path?: string): ParsedLockedNote {
  const locked = parseLockedNoteFile(text);
  if (!locked) throw new NoteLockedError(path);
  return locked;
}

/** The sealed text as everybody sees it: a rename has changed the title outside it alone. */
function asShown(noteId: string, title: string, markdown: string): WrittenNoteText {
  const note = parseNoteText(markdown);
  return { ...note, frontmatter: withFields(note.frontmatter, { id: noteId, title }) };
}

function withFields(frontmatter: NoteFrontmatter, fields: Readonly<Record<string, FrontmatterValue>>): NoteFrontmatter {
  // The new fields stand last so that they win over entries of the same name.
  return recordFrom([...Object.entries(frontmatter), ...Object.entries(fields)]);
}

/**
 * `ignoreBOM` keeps a leading byte order mark in the text, so that encoding it again gives the
 * same bytes.
 */
function decode(bytes: Uint8Array): string {
  // What is no UTF-8 would be damaged by sealing it as text.
  return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
}
