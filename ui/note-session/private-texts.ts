import type { NoteFrontmatter } from "../note/text/records";
import { areMostlyAlike, tellingLines } from "../note/text/telling-lines";
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import { liveBodyText } from "../vault/live/file-bytes";
import { NoteFileChangedError, NoteReplacedError } from "./errors";
import type { NoteSessionIdentity } from "./records";

/**
 * What the files of open private notes hold. Another program may move such a note and put something else in its place, which
 * others may see. Nothing that was typed into the private one gets in there: the note's History has it.
 */
export class PrivateTexts {
  private readonly bodies = new WeakMap<NoteSessionIdentity, string>();
  private readonly sessions = new WeakMap<NoteSessionIdentity, FileBackedBodySession>();
  private readonly replaced = new WeakSet<NoteSessionIdentity>();
  private readonly withdrawals = new WeakMap<NoteSessionIdentity, () => void>();

  /**
   * Gives the data layer an open text, until another note lies in its place: that one nobody has open then. `look` reads the file.
   */
  register(
    identity: NoteSessionIdentity,
    session: FileBackedBodySession,
    look: () => Promise<unknown>,
    register: (session: FileBackedBodySession) => () => void,
  ): () => void {
    const takeInFile = (fileBody: string) => {
      const mayBeOther = this.replaced.has(identity) || this.isOther(identity, {}, fileBody);
      if (!mayBeOther) return session.takeInFile(fileBody);
      // Its header tells.
      look().catch(() => {});
      return false;
    };
    this.sessions.set(identity, session);
    const withdraw = register({ ...session, takeInFile });
    this.withdrawals.set(identity, withdraw);
    return withdraw;
  }

  /** The note's file was read. False while it is empty: many programs do that before they write it. Throws if it is another note. */
  takeIn(
    identity: NoteSessionIdentity,
    { frontmatter, content, rawText }: Pick<NoteRecord, "frontmatter" | "content" | "rawText">,
  ): boolean {
    if (rawText === "" && this.isOther(identity, {}, "")) return false;
    this.requireSame(identity, frontmatter, content);
    if (frontmatter["private"] === true) this.bodies.set(identity, liveBodyText(content));
    else this.bodies.delete(identity);
    return true;
  }

  /** Throws unless the file, as it is now, may take the session's text. */
  requireKnown(
    identity: NoteSessionIdentity,
    header: NoteFrontmatter,
    fileBody: string,
    isKnown: (fileBody: string) => boolean,
  ): void {
    const isTakenIn = isKnown(fileBody);
    // Many programs empty a file before they write it.
    if (isTakenIn || fileBody !== "") this.requireSame(identity, header, fileBody);
    if (!isTakenIn) throw new NoteFileChangedError(fileBody);
  }

  /** The session's text is in the file. */
  saved(identity: NoteSessionIdentity, body: string): void {
    if (this.bodies.has(identity)) this.bodies.set(identity, body);
  }

  private requireSame(identity: NoteSessionIdentity, header: NoteFrontmatter, body: string): void {
    if (!this.replaced.has(identity)) {
      if (!this.isOther(identity, header, body)) return;
      this.replaced.add(identity);
      this.withdrawals.get(identity)?.();
    }
    throw new NoteReplacedError();
  }

  /**
   * Nothing but its words tells that it is another note: a file without an id may just have been given the one that was known at
   * its path. And where nothing was typed, nothing can get in there.
   */
  private isOther(identity: NoteSessionIdentity, header: NoteFrontmatter, body: string): boolean {
    const before = this.bodies.get(identity);
    if (before === undefined || header["private"] === true) return false;
    if (this.sessions.get(identity)?.getBody().trim() === before.trim()) return false;
    const [lines, known] = [tellingLines(body), tellingLines(before)];
    return lines.length === 0 || known.length === 0 ? lines.length !== known.length : !areMostlyAlike(lines, known);
  }
}
