/*
 * Runs whole share endpoints against a server in memory and compares what lies in their folders
 * afterwards. The owner has the share as "Projects", the member as "Work/Anna's"; each device has
 * its own files, its own remembered state and its own line. A test changes files, lets the
 * endpoint look at them, and then polls until the others agree or waits until an endpoint has
 * settled. Where something must not arrive, a harmless file is often sent last: once that is
 * there, whatever went before it had its chance.
 */
import { afterEach, expect, it, vi } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { createTestCore } from "../../../server/test-core";
import { ROOT, TestPerson } from "../../../server/test-shares";
import type { ShareServerFrame } from "../../../shared/account/share-frames";
import { isDiskFullError } from "../../../shared/fs/errors";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { fileNameOf } from "../../../shared/fs/paths";
import { sha256Hex } from "../../../shared/json/digest";
import { STATE_KEYS } from "../../records/sync/constants";
import { SharedTrashError } from "../../records/sync/shared-trash";
import type { KnownFile } from "../../vault/data-layer/operations/sharing";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { refusalOfSharedContent, UndecidedError } from "../../vault/fs/share-admission";
import { noteText } from "../../vault/index/test-index";
import { WithheldError } from "../engine/remote";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { StoredPassedClashes } from "../safety/passed-clashes";
import type { SealedBytes } from "../safety/payload";
import { carryRoot } from "./carry-state";
import { createShareFileCodec, type ShareFileCodec, type ShareRevisionInput } from "./file-codec";
import { MountedVault } from "./mounted-vault";
import { ShareEndpoint } from "./share-endpoint";
import { stageShareState } from "./stage-state";

const SHARE = "share-1";
const KEY = new Uint8Array(32).fill(5);
/** Where Anna collects what comes in. */
const INBOX = "Projects/Inbox/";
const LOCKED = "id: a\nprivate: true\nlocked: 1\nlockedKey: k\nlockedAssets: [scan.png]";
const bytesOf = (text: string) => new TextEncoder().encode(text);
/** What lies beside the lines, by its hash. */
const BLOBS = new Map<string, SealedBytes>();
/** What a device calls a new file. */
const numberOf = (path: string) => sha256Hex(`1 ${path}`).slice(0, 32);
const endings: (() => unknown)[] = [];
afterEach(async () => {
  // Taking the entries out while going over them leaves the list empty, so the next test doesn't
  // end these endpoints again.
  for (const end of endings.splice(0)) await end();
  vi.unstubAllGlobals();
});

/** Anna shares her folder "Projects". The others have it in folders of their own. */
class Device {
  readonly fs: MemoryVaultFs;
  readonly state = new MemorySyncStateStore();
  /**
   * Set by `start`, and replaced by each further one. Files and state belong to the device and
   * stay, so stopping and starting it works like restarting the application.
   */
  endpoint!: ShareEndpoint;
  /**
   * Handed over when the endpoint is made, as is `setTimer`. A test that puts another function
   * here has to start the device afterwards, or the old clock goes on.
   */
  now = Date.now;
  setTimer: ((work: () => void, ms: number) => unknown) | undefined;
  keyGeneration = 1;
  /** What the device had of every file in a vault that it synced before. */
  before: string | null = null;
  /** What the vault has brought of the folder since that is shared no longer. */
  brought: string | null = null;
  /** Whether the folder's notes lie outside it as well, so that nobody can tell which one a canvas belongs to. */
  areNotesOutside = false;
  /** A private note that lay in the folder, and is elsewhere in the vault by now. */
  privateOutside: string | null = null;
  /** Whether the vault has yet to find out what lies at some paths. */
  isLooking = () => false;
  /** Whether the server's word on what somebody may do is still on its way. */
  isBehind = false;
  /** How many milliseconds later than all else a file's content gets to the server. */
  delay = 0;
  /** What has to stay here, as it was told last. */
  told: readonly object[] | undefined;
  /** How many contents it has fetched from beside the line. */
  downloads = 0;
  /**
   * Given to the endpoint only if it is there when the device starts, and the same goes for
   * `retitle`.
   */
  askForDeletions: (() => Promise<"bring-back">) | undefined;
  retitle: ((noteId: string, title: string) => Promise<void>) | undefined;
  /** Whether a note can't be read, which may show any file. */
  isInDoubt = false;
  reconnect = () => void this.stop().then(() => this.start());

  constructor(
    readonly person: TestPerson,
    public codec: ShareFileCodec,
    private readonly folder: string,
    files: Readonly<Record<string, string>> = {},
  ) {
    // The `.keep` file makes the folder exist on a device that has nothing in it yet. `files`
    // leaves it out, so tests can compare with an empty object.
    this.fs = new MemoryVaultFs({ [`${folder}/.keep`]: "", ...files });
  }

  /** Begins with what this device remembers. */
  async start(): Promise<this> {
    const { person, codec, folder, fs, state, keyGeneration } = this;
    // Has no `send` until the server has opened the line. Frames look for it when their timer
    // ends, so one that is still waiting when the device stops reaches nobody.
    const line: { send?: (frame: unknown) => void } = {};
    // A file is secret if all texts that name it belong to private notes; a single other note that
    // shows it is enough to let it go. If no text names it, it is secret only as a copy of a
    // secret file.
    const isSecretFile = async (file: string, { mark, isCopyOfSecret }: KnownFile) => {
      // A mark goes before whatever the notes say at the moment.
      if (mark) return mark === "secret";
      if (this.isInDoubt) throw new UndecidedError("A note can’t be read.");
      // A canvas is as private as its note.
      const texts = Object.entries(this.files).map(
        ([at, text]) => text + (this.files[at.replace(".canvas.json", ".md")] ?? ""),
      );
      // For anything but a canvas the replacement above changes nothing, so its text is simply
      // there twice, which does no harm to a search.
      const all = [...texts, this.privateOutside ?? ""];
      // A link may write a blank as %20, so the text is decoded before the plain file name is
      // looked for.
      const notes = all.filter((text) => decodeURI(text).includes(fileNameOf(file)));
      if (notes.length === 0) return (await isCopyOfSecret?.()) === true;
      return notes.every((text) => text.includes("private: true"));
    };
    const endpoint = new ShareEndpoint({
      ...{ shareSpaceId: SHARE, keyGeneration, stateScope: "s", codec, deviceId: person.name, state },
      role: person.name === "anna" ? "owner" : "editor",
      roots: [{ rootScopeId: ROOT, folder: () => folder }],
      vault: Object.assign(new PlainVault(fs), this.retitle && { retitle: this.retitle }),
      memberLabel: () => person.name,
      handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
      maxInlineContentLength: 1000,
      transfer: {
        // The last part of the address names the grant that the server gave. The server learns
        // only hash and size; the bytes go to `BLOBS`, where the downloads of all devices look for
        // them.
        upload: async (url, bytes) => {
          const { stream, hash, size } = person.core.grants.find(url.split("/").at(-1)!, "upload")!;
          person.core.streams.addBlob(stream, hash, size, 0);
          BLOBS.set(hash, bytes);
        },
        download: async (url) => {
          this.downloads += 1;
          return BLOBS.get(person.core.grants.find(url.split("/").at(-1)!, "download")!.hash)!;
        },
      },
      isPersonal: (path) => path.startsWith(INBOX),
      // Compares file names without their folders, so a note that names "my scan.png" shows
      // "assets/my scan.png" as well.
      filesShownIn: async (_, text) => {
        const files = Object.keys(this.fs.texts()).filter((file) => !file.endsWith(".md") && file.startsWith(folder));
        const body = decodeURI(new TextDecoder().decode(text));
        return new Map(files.filter((file) => body.includes(fileNameOf(file))).map((file) => [file, true]));
      },
      isSecretFile,
      // Returning lets a file go out, throwing keeps it here. The Inbox is asked about first, so
      // nothing in it goes out, whatever kind of file it is.
      admit: async (path, bytes, known) => {
        if (path.startsWith(INBOX)) throw new WithheldError("personal-inbox");
        if (path.endsWith(".canvas.json")) {
          const note = this.fs.texts()[path.replace(".canvas.json", ".md")];
          if (this.areNotesOutside || note?.includes("private: true"))
            throw new WithheldError("sidecar-owner-unavailable");
          return;
        }
        if (path.endsWith(".png")) {
          if (await isSecretFile(path, known)) throw new WithheldError("private-asset");
          return;
        }
        // Whatever is neither a canvas nor a PNG gets here, not only notes. That is why a test can
        // make a video private by writing a header into it.
        const admission = checkNoteAdmission(bytes);
        if (!admission.ok) throw new WithheldError(admission.code);
      },
      ...(this.before !== null && {
        before: {
          passedClashes: new StoredPassedClashes(this.state, "v", Date.now),
          // The vault knows the picture by a number of its own, which differs from the one that a
          // device in the share would give it.
          numberOf: async (path) => (path.endsWith("scan.png") ? "of the vault" : null),
          bring: async () => false,
          joinMoved: async () => false,
          bringBackMoved: () => {},
          isIgnored: () => false,
          isMovedBack: async () => false,
          isPrivateAway: async () => false,
          isNotePrivateOutside: async () => this.privateOutside !== null,
          expects: () => false,
          isOutside: async () => this.areNotesOutside,
          findWritten: async () => null,
          isLooking: () => this.isLooking(),
          underway: () => null,
          isPrivateElsewhere: async () => false,
          isOtherFile: () => false,
          filesOutside: async () => new Map(),
          isLeftOutside: () => false,
          keepShared() {},
          recallGiven() {},
          hasFromShare: async (_, __, contentHash) => sha256Hex(this.brought!) === contentHash,
          hideSuccessor: async () => {},
          isPrivatePlace: () => false,
          isSecret: () => false,
          isBornSecret: () => false,
          placesWith: () => [],
          writtenBeside: () => [],
          asksAbout: () => false,
          takeMark: () => {},
          reveal: async () => {},
          letGo() {},
          followMove: () => {},
          awaitNews: () => {},
          // If the others' version is the very text of the last vault sync, it is the earlier one,
          // and what lies here was changed since. For any other version no common text is known.
          agreedOn: async (_, __, theirs) =>
            sha256Hex(this.before!) === theirs ? { contentHash: theirs, bytes: null, theirs: "earlier" } : null,
        },
      }),
      // A canvas is taken in only if its note lies beside it here. Several tests send one without
      // its note to see it wait.
      takesIn: async (path) => fs.texts()[path.replace(".canvas.json", ".md")] !== undefined,
      // No picture here is one.
      refusalOfContent: (path, content) =>
        refusalOfSharedContent(path, typeof content === "number" ? content : content.length),
      // Frames may come as bytes or as objects. Both are made into plain JSON, so that the server
      // gets no object that the endpoint still holds.
      send: async (message) => {
        const text = message instanceof Uint8Array ? new TextDecoder().decode(message) : JSON.stringify(message);
        const frame = JSON.parse(text);
        // Only contents of files are held up. Everything else overtakes them, so the server can
        // hear of later things first.
        const isLate = this.delay > 0 && frame.type === "share-file-revision-put";
        setTimeout(() => line.send?.(frame), isLate ? this.delay : 0);
      },
      // Looks the function up at each call, so a test can replace it while the endpoint runs.
      reconnect: () => this.reconnect(),
      // One test fills the disk on purpose. Any other error ends the test, even if the files would
      // turn out right.
      onError: (error) => isDiskFullError(error) || expect.fail(String(error)),
      onProgress: () => {
        // Kept from the last time that progress was reported. A test can thus see whether anybody
        // was told, and not only what an answer would be now.
        this.told = this.endpoint?.progress().withheldFiles;
      },
      now: this.now,
      ...(this.setTimer && { setTimer: this.setTimer }),
      ...(this.askForDeletions && { askForDeletions: this.askForDeletions }),
    });
    this.endpoint = endpoint;
    // Has to be said before the line opens, so that the endpoint knows it when the first revisions
    // come.
    if (this.brought !== null) endpoint.giveBack();
    const frame = await endpoint.buildSubscribe(person.sessionToken);
    // What the endpoint sends from here on waits for a timer, and nothing below is awaited. So
    // `line.send` is there before the first frame is due.
    endpoint.setConnected(true);
    const send = (news: ShareServerFrame, onSent?: () => void) => {
      // A status that comes while `isBehind` is set is dropped and not kept for later. Everything
      // else is received in a later turn, so an endpoint is never called from inside the server's
      // own work.
      if (!this.isBehind || news.type !== "share-file-sync-status") setImmediate(() => endpoint.receive(news));
      onSent?.();
    };
    const end = person.core.shareLines.open({ send, close: () => {} }, frame)!;
    line.send = (news) => end.receive(news);
    const stop = async () => {
      // The line goes quiet first, so that nothing the endpoint still sends while stopping gets to
      // the server.
      line.send = () => {};
      end.leave();
      await endpoint.stop();
    };
    this.stop = stop;
    endings.push(stop);
    return this;
  }

  /**
   * Replaced by each `start`, which also leaves its function in `endings`. An endpoint that the
   * test has stopped itself is therefore stopped once more at the end, and must bear that.
   */
  stop: () => Promise<void> = async () => {};

  /** What somebody changes here. */
  put(path: string, text: string): void {
    // Writing to `fs` tells the endpoint nothing. Tests that do only that either call `look`
    // themselves or want the change to be found at the next start.
    this.fs.put(`${this.folder}/${path}`, text);
    this.endpoint.look([`${this.folder}/${path}`]);
  }

  /** The files of the shared folder. */
  get files(): Record<string, string> {
    const inside = Object.entries(this.fs.texts()).filter(([path]) => path.startsWith(`${this.folder}/`));
    return Object.fromEntries(
      inside.map(([path, text]) => [path.slice(this.folder.length + 1), text]).filter(([path]) => path !== ".keep"),
    );
  }

  get progress() {
    return this.endpoint.progress();
  }
}

async function openFolder(files: Readonly<Record<string, string>> = {}) {
  const core = createTestCore();
  const [anna, bert] = [new TestPerson(core, "anna"), new TestPerson(core, "bert")] as const;
  anna.share();
  anna.letIn(bert, "editor");
  const codec = await createShareFileCodec(KEY);
  const mine = await new Device(anna, codec, "Projects", files).start();
  const his = await new Device(bert, codec, "Work/Anna's").start();
  // Only the owner's device has settled here. The member's may still be fetching, so tests poll
  // for its files before they go on.
  await mine.endpoint.settled();
  /** As a member who holds the key could write it by hand. */
  const forge = async (input: Partial<ShareRevisionInput>, changes: object = {}) => {
    // What a test gives goes last and wins over these defaults, while `changes` replaces parts
    // after the sealing. So there can be a bad name under a good seal, or a seal that nobody can
    // open.
    const place = { shareSpaceId: SHARE, rootScopeId: ROOT, keyGeneration: 1 };
    const parents = { parentRevId: null, mergeParentRevId: null };
    const revision = { ...place, ...parents, relativePath: "x.md", bytes: bytesOf("x"), fileId: "forged", ...input };
    const { encoded } = await codec.encodeShareRevisionWithMeta(revision);
    const { encryptedContent, encryptedMeta, pathToken } = { ...encoded, ...changes };
    // Uses a connection of the member's own, so neither of the two endpoints has a chance to look
    // at it before it is sent.
    const answer = bert.connect().ask("revision-put", pathToken, {
      ...{ baseRevId: revision.parentRevId, mergeParentRevId: null, encryptedContent, encryptedMeta },
    });
    // The server has to accept it, or the test would prove nothing about the devices that get it.
    if (answer.type !== "share-file-revision-ack") expect.fail(answer.type);
    return answer.revId;
  };
  return { core, anna, bert, mine, his, codec, forge };
}

it("keeps a folder equal for those who share it, whatever they do at the same time, and nothing else", async () => {
  const { mine, his } = await openFolder({
    "Projects/a.md": "one\n",
    "Projects/In/b.md": "two\n",
    "Diary.md": "dear",
  });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n", "In/b.md": "two\n" });
  expect(his.fs.texts()["Diary.md"]).toBeUndefined();

  // One moves a note that the other edits.
  await mine.fs.rename("Projects/a.md", "Projects/In/c.md");
  // Nothing is awaited between this and the member's change, so neither side knows of the other.
  // The result takes the new name from one and the new line from the other.
  mine.endpoint.look(["Projects/a.md", "Projects/In/c.md"]);
  his.put("a.md", "one\nmore\n");
  await his.endpoint.settled();
  await mine.endpoint.settled();
  await expect.poll(() => mine.files).toEqual({ "In/c.md": "one\nmore\n", "In/b.md": "two\n" });
  await expect.poll(() => his.files).toEqual(mine.files);

  // Something changed in the vault, and nobody could say what.
  mine.fs.put("Projects/.vscode/tasks.json", "{}");
  mine.fs.put("Projects/d.md", "four\n");
  mine.endpoint.look([""]);
  await expect.poll(() => his.files["d.md"]).toBe("four\n");
  // The new note has arrived, so the folder was looked through. Settling gives the other file its
  // time as well, before the test says that it didn't go out.
  await mine.endpoint.settled();
  expect(his.files[".vscode/tasks.json"]).toBeUndefined();
});

it("leaves a file with the others that gets a name here which they can't store", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n" });
  await mine.fs.rename("Projects/a.md", "Projects/a?.md");
  mine.endpoint.look(["Projects/a.md", "Projects/a?.md"]);
  // The new name is kept here and reported, and the others stay with a.md. It is still one file:
  // what the member writes into a.md arrives in a?.md, and no second file appears on either side.
  await expect.poll(() => mine.progress.nonPortablePaths).toEqual(["Projects/a?.md"]);
  his.put("a.md", "two\n");
  await expect.poll(() => mine.files).toEqual({ "a?.md": "two\n" });
  expect(his.files).toEqual({ "a.md": "two\n" });
});

it("has a person choose between versions that can't be joined", async () => {
  const { mine, his } = await openFolder({ "Projects/a.png": "old" });
  await expect.poll(() => his.files).toEqual({ "a.png": "old" });
  // Both replace the picture while his device is stopped. His own version meets the other one only
  // when it starts again, and the two can't be merged like text.
  await his.stop();
  his.fs.put("Work/Anna's/a.png", "his");
  mine.put("a.png", "mine");
  await mine.endpoint.settled();
  await his.start();
  await expect.poll(() => his.progress.conflicts).toMatchObject([{ path: "Work/Anna's/a.png" }]);
  const { path, conflictId = "" } = his.progress.conflicts[0]!;
  expect(await his.endpoint.inspectConflict(path, conflictId)).toMatchObject({ state: "active" });
  // The local version is that of the device on which the person answers. His therefore replaces
  // the owner's, and both devices end with the same picture.
  await his.endpoint.resolveConflict({ path, conflictId, resolution: "keep-local" });
  await expect.poll(() => mine.files).toEqual({ "a.png": "his" });
  await expect.poll(() => his.files).toEqual({ "a.png": "his" });
});

it("publishes what somebody makes of two versions, but not over what was written meanwhile", async () => {
  const { mine, his } = await openFolder({ "Projects/a.csv": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.csv": "one\n" });
  await his.stop();
  his.fs.put("Work/Anna's/a.csv", "his\n");
  mine.put("a.csv", "mine\n");
  await mine.endpoint.settled();
  await his.start();
  await expect.poll(() => his.progress.conflicts).toMatchObject([{ path: "Work/Anna's/a.csv", isShared: true }]);
  const { path, conflictId = "" } = his.progress.conflicts[0]!;
  const publish = (local: string) => {
    // The hash says which text the person had before them when they joined the versions. For
    // "older" it differs from what is on the disk, so nothing is written; for "his" it fits, and
    // the joined text goes out.
    const edited = { bytes: bytesOf("mine and his\n"), localHash: sha256Hex(local) };
    return his.endpoint.resolveConflict({ path, conflictId, resolution: "manual", edited });
  };
  expect(await publish("older\n")).toMatchObject({ kind: "review-required" });
  expect(his.fs.texts()[path]).toBe("his\n");
  expect(await publish("his\n")).toMatchObject({ kind: "resolved" });
  await expect.poll(() => mine.files).toEqual({ "a.csv": "mine and his\n" });
  await expect.poll(() => his.files).toEqual(mine.files);
});

it("leaves no report about a note that was locked meanwhile, once its owner keeps it", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "---\nid: a\n---\none\n" });
  await expect.poll(() => Object.keys(his.files)).toEqual(["a.md"]);
  // The owner's device is away while the member writes "two", and the note gets locked before it
  // hears of that. Sealed text can't be joined with plain lines, so a question is left.
  await mine.stop();
  his.put("a.md", "---\nid: a\n---\ntwo\n");
  await his.endpoint.settled();
  const locked = "---\nid: a\ntitle: a\nlocked: 1\nlockedKey: key\n---\nsealed\n";
  mine.fs.put("Projects/a.md", locked);
  await mine.start();
  await expect.poll(() => mine.progress.conflicts).toHaveLength(1);
  // The question has a file of its own beside the note. Keeping the local version has to remove
  // that as well, and the member must still have readable text afterwards.
  expect(Object.keys(mine.files)).toEqual(["a.md", "a.sync-conflict.md"]);
  const { path, conflictId = "" } = mine.progress.conflicts[0]!;
  await mine.endpoint.resolveConflict({ path, conflictId, resolution: "keep-local" });
  await mine.endpoint.settled();
  expect(mine.progress.conflicts).toEqual([]);
  expect(mine.files).toEqual({ "a.md": locked });
  expect(his.files["a.md"]).toContain("two");
});

it("asks nobody about a locked note in which others write on for themselves, and joins both once it is open again", async () => {
  const note = (text: string) => `---\nid: a\n---\n${text}`;
  const locked = (text: string) => `---\nid: a\ntitle: a\nlocked: 1\nlockedKey: key\n---\n${text}\n`;
  const { mine, his } = await openFolder({ "Projects/a.md": note("one\n\ntwo\n\nthree\n") });
  await expect.poll(() => Object.keys(his.files)).toEqual(["a.md"]);
  mine.put("a.md", locked("sealed"));
  // Waits until the member's device knows that the note is withdrawn. What he writes from now on
  // is his own affair, and no longer a change that the owner would have to answer.
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(1);
  for (const [index, text] of ["one\n\ntwo\n\nthree!!\n", "one\n\ntwo\n\nthree!!\n\nfour\n"].entries()) {
    mine.put("a.md", locked(`sealed ${index}`));
    his.put("a.md", note(text));
    // What comes after it would have come after the note, too.
    his.put("last.md", text);
    await expect.poll(() => mine.files["last.md"]).toBe(text);
    await mine.endpoint.settled();
    expect([mine.progress.conflicts, mine.files["a.md"]]).toEqual([[], locked(`sealed ${index}`)]);
  }

  // Both sides are compared with the text from before the lock. The owner changed the first
  // paragraph, the member the third and added a fourth, so nothing overlaps and all of it is
  // joined.
  mine.put("a.md", note("ONE\n\ntwo\n\nthree\n"));
  await expect.poll(() => his.files["a.md"]).toBe(note("ONE\n\ntwo\n\nthree!!\n\nfour\n"));
  await expect.poll(() => mine.files).toEqual(his.files);
});

it("sets aside what can't be opened or may not be written here, and goes on", async () => {
  const { mine, his, forge } = await openFolder();
  // Five of these have names that a share doesn't take, two of them as deleted files. The other
  // two can't be decrypted, one in its content and one in its description. All seven are counted
  // below, and the good note after them shows that none holds up the rest.
  await forge({ relativePath: ".quimbel/sync-binding.json", fileId: "1" });
  await forge({ relativePath: "run.exe", fileId: "2" });
  await forge({ relativePath: ".quimbel/run.exe", fileId: "5", trashedAt: 5, trashReason: "deleted" });
  await forge({ relativePath: ".vscode/tasks.json", fileId: "6" });
  await forge({ relativePath: ".vscode/launch.json", fileId: "7", trashedAt: 5, trashReason: "deleted" });
  await forge({ fileId: "3" }, { encryptedContent: btoa("sealed with another key, or with none at all") });
  await forge({ fileId: "4" }, { encryptedMeta: btoa("sealed with another key, or with none at all") });
  his.put("good.md", "good");
  await his.endpoint.settled();
  await expect.poll(() => mine.files).toEqual({ "good.md": "good" });
  expect(Object.keys(mine.fs.texts())).toEqual(["Projects/.keep", "Projects/good.md"]);
  expect(mine.progress.quarantinedRevisions).toHaveLength(7);
  // Nor does it get in as something to bring back.
  expect(await mine.endpoint.listDeleted()).toEqual([]);
});

it("takes in no note that a few packed bytes make longer than any that members send", async () => {
  const { mine, his, forge } = await openFolder();
  // These are 17 MiB of zeros, which take almost no room once packed. The server accepts that, so
  // it is the receiving device that has to notice the length.
  await forge({ bytes: new Uint8Array(17 * 1024 * 1024) });
  his.put("good.md", "good");
  await expect.poll(() => mine.files["good.md"]).toBe("good");
  expect(Object.keys(mine.files)).toEqual(["good.md"]);
  expect(mine.progress.quarantinedRevisions).toHaveLength(1);
});

it("asks before the files of guests take more than a gigabyte, and not about the owner's", async () => {
  const { mine, his } = await openFolder();
  const { state } = mine;
  await mine.stop();
  // Written into the state while the device is stopped, so that the next start reads it. Ten bytes
  // are left of the gigabyte: "a little" takes 8 and fits, "too much" would need 8 more and has to
  // wait for an answer.
  await state.write("s", new Map([["guest-files", 1024 ** 3 - 10]]));
  await mine.start();
  his.put("a.txt", "a little");
  await expect.poll(() => mine.files["a.txt"]).toBe("a little");
  his.put("b.txt", "too much");
  const isAsked = { path: "Projects/b.txt", problem: "many-guest-files" };
  await expect.poll(() => mine.progress.quarantinedRevisions).toEqual([isAsked]);
  // Has 15 bytes, more than what is left, and goes out all the same because guests' files alone
  // are counted.
  mine.put("c.txt", "the owner's own");
  await expect.poll(() => his.files["c.txt"]).toBe("the owner's own");
  expect(mine.files["b.txt"]).toBeUndefined();
  // Trying again by hand is the person's yes, so the file comes in although the limit is passed.
  await mine.endpoint.retryQuarantinedRevision("Projects/b.txt");
  await expect.poll(() => mine.files["b.txt"]).toBe("too much");
});

it("counts what guests replace for as long as it takes room here", async () => {
  const { mine, his } = await openFolder({ "Projects/a.png": "p0" });
  const { state } = mine;
  await expect.poll(() => his.files["a.png"]).toBe("p0");
  await mine.stop();
  await state.write("s", new Map([["guest-files", 1024 ** 3 - 3]]));
  await mine.start();
  // Each picture has 2 bytes and takes the place of the one before. If only the current one
  // counted, it would always fit into the 3 bytes that are left, and the third picture would come
  // in like the first two.
  for (const picture of ["p1", "p2"]) {
    his.put("a.png", picture);
    await expect.poll(() => mine.files["a.png"]).toBe(picture);
  }
  his.put("a.png", "p3");
  const isAsked = { path: "Projects/a.png", problem: "many-guest-files" };
  await expect.poll(() => mine.progress.quarantinedRevisions).toEqual([isAsked]);
  expect(mine.files["a.png"]).toBe("p2");
});

it("sends a file no more while its newest revision can't be used, and then with all that was written", async () => {
  const { bert, mine, his, forge } = await openFolder({ "Projects/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n" });
  // A new connection is sent all that the server has. From that the test takes the id of the real
  // first revision, on which the forged one has to build.
  const page = bert.connect().frames.find((frame) => frame.type === "share-file-sync-catch-up");
  const [first] = page?.type === "share-file-sync-catch-up" ? page.revisions : [];
  const file = { fileId: numberOf("a.md"), relativePath: "a.md" };
  const sealed = btoa("sealed with another key, or with none at all");
  // Has the number of the real a.md and follows its only revision, so it becomes the newest one of
  // that file. As its description can't be opened, the device can't know what it would be writing
  // over.
  let parentRevId = await forge({ ...file, parentRevId: first!.revId }, { encryptedMeta: sealed });
  // Nor does somebody keep others from a name.
  await forge({ fileId: numberOf("new.md") }, { encryptedMeta: sealed });
  mine.put("a.md", "one\ntwo\n");
  mine.put("new.md", "new\n");
  await mine.endpoint.settled();
  // Only a.md waits. The new note isn't held up by the unreadable revision that was stored under
  // the number which it would normally get.
  expect(mine.progress).toMatchObject({ pendingLocal: 1 });
  expect(mine.progress.quarantinedRevisions).toContainEqual({ path: "Projects/a.md", problem: "new-path" });

  parentRevId = await forge({ ...file, parentRevId, relativePath: "run.exe" });
  // The revision before this one has a name that can't be used, so the file still waits. This one
  // can be read: it renames the file and puts "zero" on top, and the line that was kept back joins
  // it at the end.
  await forge({ ...file, parentRevId, relativePath: "b.md", bytes: bytesOf("zero\none\n") });
  await expect.poll(() => mine.files).toEqual({ "b.md": "zero\none\ntwo\n", "new.md": "new\n" });
  await mine.endpoint.settled();
  expect(mine.progress).toMatchObject({ pendingLocal: 0 });
});

it("names a file whose name a folder has here, and takes it in once the folder has another", async () => {
  const { mine, his, forge } = await openFolder({ "Projects/x.png/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "x.png/a.md": "one\n" });
  await forge({ relativePath: "x.png" });
  // A file and a folder can't both be called x.png. Nothing is left pending, so the line goes on,
  // and the name is reported for a person to free.
  await expect.poll(() => mine.progress).toMatchObject({ pendingRemote: 0, takenNames: ["Projects/x.png"] });
  await mine.fs.renameDir("Projects/x.png", "Projects/y");
  mine.endpoint.look(["Projects/x.png", "Projects/y"]);
  await expect.poll(() => mine.files).toEqual({ "x.png": "x", "y/a.md": "one\n" });
});

it("loses no word to a server that gives an old revision out as a new one", async () => {
  const { bert, mine, his } = await openFolder({ "Projects/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n" });
  const page = bert.connect().frames.find((frame) => frame.type === "share-file-sync-catch-up");
  const [old] = page?.type === "share-file-sync-catch-up" ? page.revisions : [];
  mine.put("a.md", "one\ntwo\n");
  await expect.poll(() => his.files).toEqual({ "a.md": "one\ntwo\n" });
  // Id and clock are new, while the sealed content is that of the first revision. Believing the
  // clock would put "one" back and lose the second line. It is given to the endpoint directly,
  // without the server.
  const revision = { ...old!, revId: `99-${"x".repeat(16)}`, serverClock: 99 };
  const scope = { shareSpaceId: SHARE, keyGeneration: 1 };
  his.endpoint.receive({ type: "share-file-revision", ...scope, revision });
  // What comes after it has come after the old one, too.
  mine.put("b.md", "b");
  await expect.poll(() => his.files["b.md"]).toBe("b");
  await his.endpoint.settled();
  expect(his.files["a.md"]).toBe("one\ntwo\n");
});

it("fetches again what was set aside, once somebody has an application that can read it", async () => {
  const { anna, mine, forge } = await openFolder();
  await mine.stop();
  await forge({ bytes: bytesOf("x".repeat(20)) });
  // Reads 10 bytes at most, and the note has 20. The device therefore sets aside what another one,
  // with the usual limit, can read.
  const older = await createShareFileCodec(KEY, { maxPlaintextBytes: 10 });
  const device = await new Device(anna, older, "Projects").start();
  await expect
    .poll(() => device.progress)
    .toMatchObject({ quarantinedRevisions: [{ path: expect.stringContaining("Unreadable file") }] });
  device.codec = await createShareFileCodec(KEY);
  await device.stop();
  await device.start();
  // Asks by the path that progress reports, because the device shows the file under a made-up name
  // until it can read it.
  await device.endpoint.retryQuarantinedRevision(device.progress.quarantinedRevisions[0]!.path);
  await expect.poll(() => device.files).toEqual({ "x.md": "x".repeat(20) });
  expect(device.progress.quarantinedRevisions).toEqual([]);
});

it("fetches by itself what an earlier version couldn't use because of its name", async () => {
  // The rule keeps the picture out of the folder at first, so that the device gets past its
  // revision without storing it. The note after it shows that it has.
  const { mine, his } = await openFolder({ "Projects/.quimbelignore": "a.heic" });
  his.put("a.heic", HEIC);
  his.put("b.md", "two");
  await expect.poll(() => mine.files["b.md"]).toBe("two");
  await mine.stop();
  await mine.start();
  await expect.poll(() => mine.endpoint.isSettled).toBe(true);
  await mine.stop();
  // Such a version sets it aside like this.
  const record = { path: "a.heic", revId: "1", reason: "invalid-revision", problem: "path" };
  // Written by hand while the device is stopped. What it complains about is the path, and this
  // version takes such a path, so the start has to fetch the file without anybody asking for it.
  await mine.state.write(`s:${ROOT}`, new Map([[STATE_KEYS.suppressed + record.path, record]]));
  await mine.fs.delete("Projects/.quimbelignore");
  await mine.start();
  await expect.poll(() => mine.files).toEqual({ "a.heic": HEIC, "b.md": "two" });
  expect(mine.progress.quarantinedRevisions).toEqual([]);
});

it("fetches a long file once, and not at all where it came from", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "one\n" });
  // So many numbers are far longer than the 1000 bytes that go along in a frame. The video is
  // stored beside the line, and `downloads` counts each time somebody fetches it from there.
  const film = Array.from({ length: 999 }, (_, at) => at ** 7).join();
  for (const [path, text] of Object.entries({ "b.md": "two\n", "c.mp4": film, "d.md": "four\n" })) {
    mine.put(path, text);
    await expect.poll(() => his.files[path]).toBe(text);
    // Each line begins where the last one did.
    for (const device of [mine, his]) {
      await device.stop();
      await device.start();
    }
  }
  // Both devices were restarted after each of the three files. The owner's never fetches its own
  // video, and the member's does so once and not again after a restart.
  expect([mine.downloads, his.downloads]).toEqual([0, 1]);
});

it("leaves out what its rules name, and fetches that once they no longer do", async () => {
  const { mine, his } = await openFolder({ "Projects/.quimbelignore": "Drafts/" });
  his.put("Drafts/a.md", "one\n");
  his.put("b.md", "two\n");
  // The second note was sent later and is here, so the draft was left out and isn't merely late.
  await expect.poll(() => mine.files).toEqual({ ".quimbelignore": "Drafts/", "b.md": "two\n" });
  mine.put(".quimbelignore", "");
  await expect.poll(() => mine.files).toMatchObject({ "Drafts/a.md": "one\n" });
  // Also what had come before, if there is no line when the rule goes.
  mine.put(".quimbelignore", "Drafts/");
  his.put("Drafts/a.md", "two\n");
  await his.endpoint.settled();
  // After this restart only the stored state can tell that there is a newer draft which was passed
  // over.
  await mine.stop();
  await mine.start();
  await expect.poll(() => mine.endpoint.isSettled).toBe(true);
  mine.endpoint.setConnected(false);
  mine.put(".quimbelignore", "");
  await expect.poll(() => mine.files).toMatchObject({ "Drafts/a.md": "two\n" });
});

it("takes in what the disk had no room for as soon as there is some, although the line stays", async () => {
  const { mine, his } = await openFolder();
  const later: (() => void)[] = [];
  await mine.stop();
  // Timers of a minute or more are collected instead of started, and shorter ones run as usual. So
  // the test decides when the device tries again, and its ordinary work isn't held up.
  mine.setTimer = (work, ms) => (ms < 60_000 ? setTimeout(work, ms) : later.push(work));
  await mine.start();
  // Each attempt to write a new file fails with the code for a full disk. Taking this function
  // away later is what makes room.
  mine.fs.beforeStep = ({ operation }) => {
    if (operation === "writeNew") throw Object.assign(new Error("No space left."), { code: "ENOSPC" });
  };
  his.put("a.md", "one\n");
  await expect.poll(() => mine.progress.quarantinedRevisions).toMatchObject([{ path: "Projects/a.md" }]);
  await mine.endpoint.dismissQuarantinedRevision("Projects/a.md");
  const tryAgain = () => {
    for (const work of later.splice(0)) work();
  };
  // The disk is still full at this attempt. As the person has dismissed the message, it must not
  // come back, and yet the device has to go on trying: the next attempt, with room, brings the
  // note.
  tryAgain();
  await mine.endpoint.settled();
  expect(mine.progress.quarantinedRevisions).toEqual([]);
  expect(mine.files).toEqual({});
  mine.fs.beforeStep = null;
  tryAgain();
  await expect.poll(() => mine.files).toEqual({ "a.md": "one\n" });
  expect(mine.progress.quarantinedRevisions).toEqual([]);
});

it("keeps what was changed and not sent yet when another device of the owner has brought the file first", async () => {
  const { anna, mine, his } = await openFolder();
  await his.stop();
  // This is the text that both had from the earlier sync of the vault. His copy has lost its first
  // paragraph since, and the owner's device publishes the old text. Known as the common one, it
  // lets his change win without a question.
  his.before = "one\n\ntwo\n";
  his.fs.put("Work/Anna's/a.md", "two\n");
  mine.put("a.md", his.before);
  await mine.endpoint.settled();
  // A new connection shows that the server has the file, so his device is sure to find it there
  // when it starts.
  await expect.poll(() => Object.keys(anna.connect().files)).toHaveLength(1);
  await his.start();
  await expect.poll(() => mine.files).toEqual({ "a.md": "two\n" });
  expect(his.files).toEqual(mine.files);
});

it("keeps a picture as one file that its owner publishes on one device and has from the vault on another", async () => {
  const { anna, codec, mine } = await openFolder();
  const note = "---\nid: a\nprivate: true\n---\n![[scan.png]]";
  // On this device the vault has brought a private note and its picture, so both are kept back.
  // `before` is set ahead of `start`, which otherwise gives the endpoint no vault to ask.
  const hers = new Device(anna, codec, "Home", { "Home/a.md": note, "Home/scan.png": "scan" });
  hers.before = "";
  await hers.start();
  await expect.poll(() => hers.progress.withheldFiles).toHaveLength(2);
  mine.put("scan.png", "scan");
  mine.put("a.md", note.replace("private: true\n", ""));
  await mine.endpoint.settled();
  mine.put("scan.png", "another scan");
  await expect.poll(() => hers.files["scan.png"]).toBe("another scan");
  // Had the picture been taken for two different files, one of them would lie here under a second
  // name.
  expect(Object.keys(hers.files).sort()).toEqual(["a.md", "scan.png"]);
});

it("tells others that a file is gone as soon as the vault has looked where that might be", async () => {
  const { setTimeout: begin } = globalThis;
  // A window's own timers can't be called as methods of anything else.
  const callers = new Set<unknown>();
  vi.stubGlobal("setTimeout", function (this: unknown, ...timer: Parameters<typeof begin>) {
    callers.add(this);
    return begin(...timer);
  });
  const { codec, anna, his } = await openFolder({ "Projects/a.md": "one\n" });
  const hers = new Device(anna, codec, "Home");
  hers.before = "";
  await hers.start();
  await expect.poll(() => [hers.files, his.files]).toEqual([{ "a.md": "one\n" }, { "a.md": "one\n" }]);
  let asked = 0;
  // Says yes at the first two questions and no at the third. The member's note must not vanish
  // before that, because the file might still turn up at another place in the vault.
  hers.isLooking = () => {
    asked += 1;
    return asked < 3;
  };
  await hers.fs.delete("Home/a.md");
  hers.endpoint.look(["Home/a.md"]);
  await expect.poll(() => his.files).toEqual({});
  // The endpoint asks again by itself until it gets a no, and not once more after that.
  expect(asked).toBe(3);
  expect([...callers].filter((caller) => caller !== undefined && caller !== globalThis)).toEqual([]);
});

it("leaves a canvas to nobody else while its note is about to leave the folder", async () => {
  const { codec, anna, his } = await openFolder({
    "Projects/a.md": noteText("a", "A", ""),
    "Projects/a.canvas.json": "{}",
  });
  const hers = new Device(anna, codec, "Home");
  hers.before = "";
  await hers.start();
  await expect.poll(() => [hers, his].map(({ files }) => files["a.canvas.json"])).toEqual(["{}", "{}"]);
  hers.areNotesOutside = true;
  let tries = 0;
  const { fs } = hers;
  const { read } = fs;
  // Counts how often the canvas is read, which shows that the device keeps trying. The method was
  // taken off its object, so it has to be called with `fs` as its `this`.
  fs.read = (path) => {
    if (path === "Home/a.canvas.json") tries += 1;
    return read.call(fs, path);
  };
  hers.put("a.canvas.json", "[]");
  await expect.poll(() => tries).toBeGreaterThan(2);
  // That nobody can tell which note the canvas belongs to is a matter of waiting. A person isn't
  // told that the file stays here, as it goes out once that is settled.
  expect(hers.progress.withheldFiles).toEqual([]);
  hers.areNotesOutside = false;
  await expect.poll(() => his.files["a.canvas.json"]).toBe("[]");
});

it("brings back nothing that was deleted when somebody joins again with an old copy of the folder", async () => {
  const { bert, mine, his, codec } = await openFolder({ "Projects/a.md": "one\n", "Projects/b.md": "two\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n", "b.md": "two\n" });
  await mine.fs.delete("Projects/a.md");
  mine.endpoint.look(["Projects/a.md"]);
  await expect.poll(() => his.files).toEqual({ "b.md": "two\n" });
  await his.stop();
  // The copy has one note that was deleted since, one that is as it was, and one that was never
  // shared. The new device remembers nothing, so it has to find out by the content that a.md is an
  // old one and c.md is new.
  const old = { "Old/a.md": "one\n", "Old/b.md": "two\n", "Old/c.md": "his own\n" };
  const again = await new Device(bert, codec, "Old", old).start();
  await expect.poll(() => mine.files).toEqual({ "b.md": "two\n", "c.md": "his own\n" });
  await expect.poll(() => again.files).toEqual(mine.files);
});

it("keeps one file where two devices gave an id to the same empty one", async () => {
  const { anna, mine, his } = await openFolder();
  await his.stop();
  his.fs.put("Work/Anna's/a.md", "---\nid: his\n---\n");
  mine.put("a.md", "---\nid: mine\n---\n");
  await mine.endpoint.settled();
  await expect.poll(() => Object.keys(anna.connect().files)).toHaveLength(1);
  await his.start();
  // Both notes are empty but for the id, so there are no words to lose. He takes over the one that
  // the server has, and no second file is made for his.
  await expect.poll(() => his.files).toEqual({ "a.md": "---\nid: mine\n---\n" });
  await his.endpoint.settled();
  expect(mine.files).toEqual(his.files);
});

it.each(["with", "without"])("brings back what vanished here, %s a line when somebody wants it", async (line) => {
  const names = Array.from({ length: 60 }, (_, index) => `In/${index}.md`);
  const { mine, his } = await openFolder(Object.fromEntries(names.map((name) => [`Projects/${name}`, name])));
  await expect.poll(() => Object.keys(his.files)).toHaveLength(60);
  let isAsked = false;
  // Sixty files that vanish at once aren't deleted for the others right away: somebody is asked
  // first, and here the answer is to bring them back.
  mine.askForDeletions = async () => {
    isAsked = true;
    if (line === "without") {
      // Ends the line while the question is open, and keeps the endpoint from opening another. The
      // answer then falls into a time in which nothing can be fetched.
      mine.endpoint.setConnected(false);
      mine.reconnect = () => {};
    }
    return "bring-back";
  };
  let passed = 0;
  const later: (() => void)[] = [];
  // Adds `passed` at each call, so the clock can jump ahead while the endpoint runs. It has to be
  // in place before the restart below, which hands it over.
  mine.now = () => Date.now() + passed;
  // Timers of a second or more wait in a list until the test lets them go, after the clock was put
  // ahead.
  mine.setTimer = (work, ms) => (ms < 1000 ? setTimeout(work, ms) : later.push(work));
  await mine.stop();
  await mine.start();
  await mine.fs.deleteDir("Projects/In", { recursive: true });
  mine.endpoint.look(names.map((name) => `Projects/${name}`));
  await mine.endpoint.settled();
  // What is gone may turn up elsewhere for a while.
  passed = 60_000;
  for (const work of later.splice(0)) work();
  await expect.poll(() => isAsked).toBe(true);
  await mine.endpoint.settled();
  // With no line, the answer has to outlast the endpoint that asked. The next one must fetch the
  // files, and must not take their absence for a deletion.
  if (line === "without") {
    await mine.stop();
    await mine.start();
  }
  await expect.poll(() => Object.keys(mine.files)).toHaveLength(60);
  expect(Object.keys(his.files)).toHaveLength(60);
});

it("gives back to everybody what one of them has deleted, unless something else is in its place", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "one", "Projects/b.png": "drawn", "Projects/c.csv": "1" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one", "b.png": "drawn", "c.csv": "1" });
  const paths = ["Projects/a.md", "Projects/b.png", "Projects/c.csv"];
  for (const path of paths) await mine.fs.delete(path);
  mine.endpoint.look(paths);
  await expect.poll(() => his.files).toEqual({});

  const deleted = await his.endpoint.listDeleted();
  expect(deleted.map(({ path }) => path).sort()).toEqual([
    "Work/Anna's/a.md",
    "Work/Anna's/b.png",
    "Work/Anna's/c.csv",
  ]);
  // Each device lists the files under its own folder, so only the end of the path is compared.
  const refOf = (path: string) => deleted.find((file) => file.path.endsWith(path))!.ref;
  his.put("a.md", "another");
  // Another note has the name by now. Bringing back the deleted one is refused and writes over
  // nothing, while the picture's name is free.
  await expect(his.endpoint.restoreDeleted(refOf("a.md"))).rejects.toThrow("Another file now has that name");
  await his.endpoint.restoreDeleted(refOf("b.png"));
  await expect.poll(() => mine.files).toEqual({ "a.md": "another", "b.png": "drawn" });
  // The reference comes from the member's list and is used on the owner's device: it means the
  // same file for everybody in the share.
  await mine.endpoint.purgeDeleted(refOf("a.md"));
  // Left is the table alone: the picture is back, and the deleted note is gone for good.
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toHaveLength(1);

  await mine.stop();
  // Only the owner's clock is 31 days ahead, and that is longer than deleted files are kept. The
  // member's clock stays as it is, so his list gets empty because the files are gone for
  // everybody.
  const month = 31 * 24 * 3600_000;
  mine.now = () => Date.now() + month;
  await mine.start();
  for (const device of [mine, his]) await expect.poll(() => device.endpoint.listDeleted()).toEqual([]);
});

it("asks nobody any more about a file that was changed here and deleted elsewhere once it is back for everybody", async () => {
  const files = { "a.md": "---\nid: a\n---\none\n\ntwo\n", "b.png": "drawn", "c.csv": "a,b\n1,1\n" };
  const { mine, his } = await openFolder(
    Object.fromEntries(Object.entries(files).map(([n, t]) => [`Projects/${n}`, t])),
  );
  await expect.poll(() => his.files).toEqual(files);
  // From here on the owner's device works alone: it changes all three files, and the others delete
  // them. Neither side can know which of the two is wanted, so each file becomes a question.
  await mine.stop();
  for (const [name, text] of Object.entries(files)) {
    mine.put(name, `${text}more`);
    await his.fs.delete(`Work/Anna's/${name}`);
  }
  his.endpoint.look(Object.keys(files).map((name) => `Work/Anna's/${name}`));
  await expect.poll(() => his.endpoint.listDeleted()).toHaveLength(3);
  await mine.start();
  await expect.poll(() => mine.progress.conflicts).toHaveLength(3);
  // Restoring gives back the texts to which "more" was added. The changed versions simply follow
  // from them, so there is nothing left to ask, and the questions have to go by themselves.
  for (const { ref } of await his.endpoint.listDeleted()) await his.endpoint.restoreDeleted(ref);
  const changed = Object.fromEntries(Object.entries(files).map(([name, text]) => [name, `${text}more`]));
  for (const device of [mine, his]) await expect.poll(() => device.files).toEqual(changed);
  expect(mine.progress.conflicts).toEqual([]);
});

it.each([
  ["from the deleted files", "before", "---\nid: a\n---\n"],
  ["by another program", "after", "---\nid: a\n---\n"],
  ["by another program, and has no id", "after", ""],
])("joins what a member wrote without a line with a note that is back %s", async (_, order, header) => {
  const text = `${header}one, two and three\n\nfour, five and six\n`;
  const { mine, his } = await openFolder({ "Projects/a.md": text });
  await expect.poll(() => his.files).toEqual({ "a.md": text });
  await his.stop();
  // Written while he has no line. He hears of the deletion only at his next start, when the note
  // is already back, so his words must be joined with it and not be taken for a file that is gone.
  his.fs.put("Work/Anna's/a.md", `${text}\nhis\n`);
  await mine.fs.delete("Projects/a.md");
  mine.endpoint.look(["Projects/a.md"]);
  await expect.poll(() => mine.endpoint.listDeleted()).toHaveLength(1);
  const [{ ref } = { ref: "" }] = await mine.endpoint.listDeleted();
  // In one case the deleted file itself comes back. In the other the same text is written as a new
  // one, with or without an id by which it could be recognised.
  if (order === "before") await mine.endpoint.restoreDeleted(ref);
  else mine.put("a.md", text);
  await mine.endpoint.settled();
  // Nobody who comes later is to find the deleted one, too. It may have gone by itself.
  const isGone = (error: unknown) => expect(error).toBeInstanceOf(SharedTrashError);
  if (order === "after") await mine.endpoint.purgeDeleted(ref).catch(isGone);
  await his.start();
  for (const device of [mine, his]) await expect.poll(() => device.files).toEqual({ "a.md": `${text}\nhis\n` });
  expect(his.progress.conflicts).toEqual([]);
  // Words that can't be shared would be laid into a folder beside this one. His were joined, so
  // there must be none.
  expect(Object.keys(his.fs.texts()).filter((path) => path.includes("not shared"))).toEqual([]);
});

it("keeps deleted notes for everybody while the server has room for them, and none for a video", async () => {
  const { core, mine, his } = await openFolder({ "Projects/a.md": "one" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one" });
  core.fate.now += 2000;
  // With 1.5 GiB left, the server refuses the video as its storage is full. It still has to take
  // the deletion of a note together with its content, which needs hardly any room.
  core.fate.freeBytes = 1.5 * 1024 ** 3;
  his.put("b.mp4", Array.from({ length: 999 }, (_, at) => at ** 7).join());
  await his.endpoint.settled();
  await expect.poll(() => his.progress.blockedUploads).toEqual([{ path: "Work/Anna's/b.mp4", reason: "storage-full" }]);
  await his.fs.delete("Work/Anna's/a.md");
  his.endpoint.look(["Work/Anna's/a.md"]);
  await expect.poll(() => mine.files).toEqual({});
  await expect.poll(() => mine.endpoint.listDeleted()).toHaveLength(1);
});

it("gives back to everybody what a file held before somebody replaced it", async () => {
  const { mine, his } = await openFolder({ "Projects/a.png": "one", "Projects/a.md": "one" });
  await expect.poll(() => his.files).toEqual({ "a.png": "one", "a.md": "one" });
  for (const text of ["two", "three"]) {
    mine.put("a.png", text);
    mine.put("a.md", text);
    await expect.poll(() => his.files).toEqual({ "a.png": text, "a.md": text });
  }
  // Both files were replaced twice, and one entry is left. It belongs to the picture and holds
  // "one", which was there before both changes. The note has none.
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toHaveLength(1);
  const [earlier] = await his.endpoint.listDeleted();
  expect(earlier).toMatchObject({ path: "Work/Anna's/a.png", isEarlierVersion: true });
  await his.endpoint.restoreDeleted(earlier!.ref);
  await expect.poll(() => mine.files).toEqual({ "a.png": "one", "a.md": "three" });
  expect(his.files).toEqual(mine.files);
  // The old picture is in its place again, so it leaves the list, and the one that it replaced
  // doesn't get into the list instead.
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toEqual([]);
});

/** Whoever joins the folder only now finds these among its deleted files, and no others anywhere. */
async function expectForNewcomer(
  { core, anna, codec }: Pick<Awaited<ReturnType<typeof openFolder>>, "core" | "anna" | "codec">,
  deleted: readonly unknown[],
): Promise<void> {
  // Somebody who never had the folder remembers nothing of it. What this person sees is what the
  // server still gives out, and not what a device has merely hidden from its own list.
  const cleo = new TestPerson(core, "cleo");
  anna.letIn(cleo, "editor");
  const hers = await new Device(cleo, codec, "Anna").start();
  await hers.endpoint.settled();
  await expect.poll(() => hers.endpoint.listDeleted()).toEqual(deleted);
  expect(hers.files).toEqual({});
}

it("has nothing private among the deleted files, whatever was deleted or replaced before", async () => {
  const note = "---\nid: a\n---\n![[scan.png]] ![[plan.png]]";
  const files = { "a.md": note, "scan.png": "scan", "plan.png": "plan", "b.md": "two" };
  const { core, anna, codec, mine, his } = await openFolder(
    Object.fromEntries(Object.entries(files).map(([path, text]) => [`Projects/${path}`, text])),
  );
  await expect.poll(() => his.files).toEqual(files);
  mine.put("scan.png", "another scan");
  await expect.poll(() => his.files["scan.png"]).toBe("another scan");
  await his.fs.delete("Work/Anna's/scan.png");
  his.endpoint.look(["Work/Anna's/scan.png"]);
  await expect.poll(() => mine.files["scan.png"]).toBeUndefined();
  // Two entries for one picture: the version that was replaced, and the one that was deleted. Only
  // the latter is brought back next.
  await expect.poll(() => his.endpoint.listDeleted()).toHaveLength(2);
  await his.endpoint.restoreDeleted((await his.endpoint.listDeleted()).find((file) => !file.isEarlierVersion)!.ref);
  await expect.poll(() => mine.files["scan.png"]).toBe("another scan");
  for (const name of ["a.md", "b.md"]) await his.fs.delete(`Work/Anna's/${name}`);
  his.endpoint.look(["Work/Anna's/a.md", "Work/Anna's/b.md"]);
  await expect.poll(() => mine.files).toEqual({ "scan.png": "another scan", "plan.png": "plan" });
  // The replaced picture is still there, and the two deleted notes have joined it.
  await expect.poll(() => his.endpoint.listDeleted()).toHaveLength(3);

  mine.put("a.md", note);
  await expect.poll(() => his.files["a.md"]).toBe(note);
  // The first note was written anew with the same text and id, so it counts as back and its entry
  // goes. Left are the replaced picture and b.md.
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toHaveLength(2);
  // It is deleted once more, and made anew with something else in it.
  await his.fs.delete("Work/Anna's/scan.png");
  his.endpoint.look(["Work/Anna's/scan.png"]);
  await expect.poll(() => mine.files["scan.png"]).toBeUndefined();
  mine.put("scan.png", "a third scan");
  await expect.poll(() => his.files["scan.png"]).toBe("a third scan");
  // The picture made anew has another content, so it doesn't count as the deleted one coming back.
  // That stays in the list beside the replaced one and b.md.
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toHaveLength(3);
  await his.fs.delete("Work/Anna's/plan.png");
  his.endpoint.look(["Work/Anna's/plan.png"]);
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toHaveLength(4);
  // The note's pictures become private with it, and so does what is left of them: both old
  // versions of one and the deleted other one leave the list. Only b.md has nothing to do with
  // that note.
  mine.put("a.md", note.replace("id: a", "id: a\nprivate: true"));
  const left = [expect.objectContaining({ path: expect.stringContaining("b.md") })];
  for (const { endpoint } of [mine, his]) await expect.poll(() => endpoint.listDeleted()).toEqual(left);
  await expectForNewcomer({ core, anna, codec }, left);
});

it.each(["at once", "before its deletion has arrived", "offline", "alone"])(
  "has no note among the deleted files that is back and was made private %s",
  async (when) => {
    const note = "---\nid: a\n---\n![[scan.png]]";
    const files = { "a.md": note, "a.canvas.json": "{}", "scan.png": "scan", "b.md": "two" };
    const { core, anna, codec, mine, his } = await openFolder(
      Object.fromEntries(Object.entries(files).map(([path, text]) => [`Projects/${path}`, text])),
    );
    await expect.poll(() => his.files).toEqual(files);
    const isEarly = when === "before its deletion has arrived";
    // Holds up each content for three seconds, the deletions included. The note is thus back and
    // private before the others have heard that it was deleted.
    if (isEarly) mine.delay = 3000;
    for (const name of Object.keys(files)) await mine.fs.delete(`Projects/${name}`);
    mine.endpoint.look(Object.keys(files).map((name) => `Projects/${name}`));
    // With the delay, the member's device doesn't know of the deletions yet, so the owner's own
    // list is asked instead.
    await expect.poll(() => (isEarly ? mine : his).endpoint.listDeleted()).toHaveLength(4);
    if (when === "offline") await mine.stop();
    const secret = note.replace("id: a", "id: a\nprivate: true");
    for (const [name, text] of Object.entries({ ...files, "a.md": secret })) {
      // In the last case only the note comes back, without its canvas and picture, whose deleted
      // versions have to go all the same. In no case does b.md come back, and so it has to stay in
      // the list.
      if (when === "alone" ? name === "a.md" : name !== "b.md") mine.fs.put(`Projects/${name}`, text);
    }
    if (when === "offline") await mine.start();
    else mine.endpoint.look(Object.keys(files).map((name) => `Projects/${name}`));
    const left = [expect.objectContaining({ path: expect.stringContaining("b.md") })];
    // Waits until the delayed deletions must have reached the server, for it is their arrival that
    // could bring the private files into the list.
    if (isEarly) await new Promise((resolve) => setTimeout(resolve, mine.delay));
    for (const { endpoint } of [his, mine]) await expect.poll(() => endpoint.listDeleted()).toEqual(left);
    await expectForNewcomer({ core, anna, codec }, left);
  },
);

it("takes all deleted files along to the share's next key, also if the line broke at first", async () => {
  const names = Array.from({ length: 20 }, (_, index) => `${index}.md`);
  const { core, anna, mine, his, codec } = await openFolder(
    Object.fromEntries(names.map((name) => [`Projects/${name}`, name])),
  );
  await expect.poll(() => Object.keys(his.files)).toHaveLength(names.length);
  for (const name of names) await mine.fs.delete(`Projects/${name}`);
  mine.endpoint.look(names.map((name) => `Projects/${name}`));
  await expect.poll(() => mine.endpoint.listDeleted()).toHaveLength(names.length);
  await expect.poll(() => mine.endpoint.isSettled).toBe(true);
  core.shares.change(SHARE, () => core.shares.requireNewKey(SHARE));
  const next = new Device(anna, codec, "Projects");
  next.keyGeneration = anna.beginRotation();
  await next.start();
  await next.stop();
  // The device was started and stopped, so its endpoint has no line. The attempt has to fail
  // openly; after another start, a second one must find all twenty files there, none missing and
  // none twice.
  await expect(mine.endpoint.carryTrashTo(next.endpoint)).rejects.toThrow("The line to the server has ended.");
  await next.start();
  await mine.endpoint.carryTrashTo(next.endpoint);
  await expect(next.endpoint.listDeleted()).resolves.toHaveLength(names.length);
});

it("takes in what lies beside notes after them, and nothing that belongs to none", async () => {
  const { his, forge } = await openFolder();
  await his.stop();
  // Both canvases are sent ahead of the note, and he gets all of it at once. The one beside a.md
  // has to wait for it, and the other one belongs to no note and stays out.
  await forge({ relativePath: "alone.canvas.json", fileId: "1" });
  await forge({ relativePath: "a.canvas.json", fileId: "2" });
  await forge({ relativePath: "a.md", fileId: "3" });
  await his.start();
  await expect.poll(() => his.files).toEqual({ "a.md": "x", "a.canvas.json": "x" });
  expect(his.files["alone.canvas.json"]).toBeUndefined();
});

/** A canvas has come to Anna's device, and not the note beside which it lies. */
async function openFolderThatLacksNote() {
  const folder = await openFolder();
  const { mine, his } = folder;
  await mine.stop();
  // Minutes pass in a moment.
  const begin = Date.now();
  // Each real millisecond counts as a second. Timers are shortened by the same factor and get 10
  // ms on top, so a wait of one minute takes 70 ms.
  mine.now = () => begin + 1000 * (Date.now() - begin);
  // A timer must not end before that clock says so. What comes only after half an hour is late.
  mine.setTimer = (work, ms) => (ms < 20 * 60_000 ? setTimeout(work, ms / 1000 + 10) : null);
  await mine.start();
  his.put("a.md", "---\nid: a\nlocked: 1\nlockedKey: key\n---\nsealed\n");
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(1);
  his.put("a.canvas.json", "{}");
  // The locked note stays on the member's device, while its canvas goes out. The owner's device
  // gives up waiting after a while and sets the canvas aside, which is where the tests that use
  // this folder begin.
  await expect.poll(() => mine.progress.quarantinedRevisions).toHaveLength(1);
  return folder;
}

it("takes in what had to wait for its note as soon as that is here, however long the line lasts", async () => {
  const { mine, his } = await openFolderThatLacksNote();
  // Without the lock the note goes out at last. The canvas, which was set aside, has to follow by
  // itself without being asked for.
  his.put("a.md", "one");
  await expect.poll(() => mine.files).toEqual({ "a.canvas.json": "{}", "a.md": "one" });
  expect(mine.progress.quarantinedRevisions).toEqual([]);
});

it("takes along to the share's next key what it can't take in itself", async () => {
  const { core, anna, mine, codec } = await openFolderThatLacksNote();
  core.shares.change(SHARE, () => core.shares.requireNewKey(SHARE));
  const next = new Device(anna, codec, "Projects");
  next.keyGeneration = anna.beginRotation();
  await next.start();
  await mine.endpoint.carryAbsentTo(next.endpoint);
  // Nobody has sent anything but the canvas, so this one file is the canvas. The owner's folder
  // doesn't have it, and the device with the next key couldn't have found it there.
  expect(Object.keys(anna.connect({ keyGeneration: next.keyGeneration }).files)).toHaveLength(1);
});

it("takes a picture along to the share's next key under the name that the others know, whatever it is called here", async () => {
  const { core, anna, bert, mine, his, codec } = await openFolder({
    "Projects/a.md": "---\nid: a\nprivate: true\n---\n![[pic.png]]",
    "Projects/pic.png": "hers",
    "Projects/b.md": "two",
  });
  await expect.poll(() => his.files).toEqual({ "b.md": "two" });
  his.put("pic.png", "his");
  // A private picture has the name here, so his gets another one. For the others it is still
  // pic.png, and that is the name which has to go along to the next key.
  await expect.poll(() => mine.files["pic-2.png"]).toBe("his");
  core.shares.change(SHARE, () => core.shares.requireNewKey(SHARE));
  const next = new Device(anna, codec, "Projects", mine.fs.texts());
  next.keyGeneration = anna.beginRotation();
  await stageShareState(mine.state, `s:${ROOT}`, "staged", (path) => ["a.md", "pic.png"].includes(path));
  // Copies what was staged into the state of the device with the next key. Without it, that device
  // would take the files in the folder for new ones.
  for await (const record of mine.state.entries("staged", "")) await next.state.write(`s:${ROOT}`, new Map([record]));
  await next.start();
  await next.endpoint.settled();
  await mine.endpoint.carryAbsentTo(next.endpoint);
  for (const device of [mine, next, his]) await device.stop();
  anna.completeRotation(next.keyGeneration);
  const later = new Device(bert, codec, "Work/Anna's");
  later.keyGeneration = next.keyGeneration;
  await later.start();
  // He starts with an empty folder and no memory, so the names he sees are those under the new
  // key: it is pic.png, and the private note and picture aren't there.
  await expect.poll(() => later.files).toEqual({ "b.md": "two", "pic.png": "his" });
});

it("keeps what is here when the key changes and its own next revision can't be taken in", async () => {
  const { core, anna, bert, mine, his, codec } = await openFolderThatLacksNote();
  core.shares.change(SHARE, () => core.shares.requireNewKey(SHARE));
  const next = new Device(anna, codec, "Projects");
  next.keyGeneration = anna.beginRotation();
  await next.start();
  await mine.endpoint.carryAbsentTo(next.endpoint);
  for (const device of [mine, next, his]) await device.stop();
  anna.completeRotation(next.keyGeneration);
  // His note is gone, and the canvas is left in his folder without it. The next device begins with
  // exactly that and with what the old one remembered.
  await his.fs.delete("Work/Anna's/a.md");
  const later = new Device(bert, codec, "Work/Anna's", his.fs.texts());
  await carryRoot(his.state, `s:${ROOT}`, "carried");
  for await (const record of his.state.entries("carried", "")) await later.state.write(`s:${ROOT}`, new Map([record]));
  Object.assign(later, { keyGeneration: next.keyGeneration, now: mine.now, setTimer: mine.setTimer });
  await later.start();
  // Under the new key the canvas comes once more, and there is no note for it, so it is set aside.
  // That concerns only what has come: the canvas that already lies in the folder has to stay.
  await expect.poll(() => later.progress.quarantinedRevisions).toHaveLength(1);
  await later.endpoint.settled();
  expect(later.files).toEqual(his.files);
});

it("asks nobody about what a folder that is shared no longer brings once more under its next key", async () => {
  const note = (...lines: string[]) => `---\nid: a\n---\n${lines.join("\n")}\n`;
  const { anna, codec, mine, his } = await openFolder({ "Projects/a.md": note("Hello", "last") });
  const hers = new Device(anna, codec, "Home");
  await hers.start();
  await expect.poll(() => hers.files["a.md"]).toBe(note("Hello", "last"));
  await hers.stop();
  // The share has this text as a revision, and the vault brings the same one by another way, which
  // is what `brought` says.
  const brought = note("one tHello", "last");
  mine.put("a.md", brought);
  await expect.poll(() => his.files["a.md"]).toBe(brought);
  // Typed after the vault had brought that text. The carried state knows only the first version,
  // so without `brought` both sides would seem to have changed the first line, and somebody would
  // be asked.
  const typed = note("one two Hello", "more last");
  const later = new Device(anna, codec, "Home", { "Home/a.md": typed });
  await carryRoot(hers.state, `s:${ROOT}`, "carried");
  for await (const record of hers.state.entries("carried", "")) {
    await later.state.write(`s:${ROOT}`, new Map([record]));
  }
  Object.assign(later, { before: "", brought });
  await later.start();
  mine.put("b.md", "two\n");
  // Sent after the revision of a.md, so once it is here that revision has been dealt with as well.
  await expect.poll(() => later.files["b.md"]).toBe("two\n");
  expect(later.files["a.md"]).toBe(typed);
});

it("keeps private notes here, and what a reader changes", async () => {
  const { core, anna, bert, mine, his } = await openFolder({
    "Projects/a.md": "one",
    "Projects/b.md": "---\nprivate: true\n---\n",
  });
  await expect.poll(() => his.files).toEqual({ "a.md": "one" });
  // A private note isn't waiting for anything. It is named among the files that stay, and doesn't
  // count as work to be done.
  expect(mine.progress).toMatchObject({
    pendingLocal: 0,
    withheldFiles: [{ path: "Projects/b.md", reason: "private-note" }],
  });
  core.shares.setRole(anna.userId, SHARE, bert.userId, "viewer");
  await expect.poll(() => his.endpoint.isReadOnly).toBe(true);
  his.put("a.md", "his");
  await his.endpoint.settled();
  // What a reader changes isn't counted as waiting either, since it can't be sent.
  expect(his.progress.pendingLocal).toBe(0);
  mine.put("c.md", "three");
  await mine.endpoint.settled();
  await expect.poll(() => his.files).toEqual({ "a.md": "his", "c.md": "three" });
  expect(mine.files["a.md"]).toBe("one");
});

const HEIC = "\0\0\0\x18ftypheic\0\0\0\0mif1heic";
const SECRET = "---\nid: mine\nprivate: true\n---\nhush\n";

it("names the files that stay here because of their names", async () => {
  const { mine, his } = await openFolder({
    ...{ "Projects/a.md": "one", "Projects/tool.exe": "x", "Projects/.DS_Store": "x", "Projects/.git/config": "x" },
  });
  const named = () => mine.progress.withheldFiles.map(({ path }) => path).sort();
  // The other two stay here as well, but they are of no interest to anybody, so only the program
  // is named.
  await expect.poll(named).toEqual(["Projects/tool.exe"]);
  mine.put("photos/1.raw", "x");
  await expect.poll(named).toEqual(["Projects/photos/1.raw", "Projects/tool.exe"]);
  expect(mine.progress.withheldFiles).toContainEqual({ path: "Projects/photos/1.raw", reason: "unsupported-type" });
  await mine.fs.delete("Projects/tool.exe");
  await mine.fs.renameDir("Projects/photos", "Projects/pictures");
  // The endpoint gets the old and the new name of the folder, and not of the file in it. It has to
  // find out by itself that the entry for 1.raw has moved along.
  mine.endpoint.look(["Projects/tool.exe", "Projects/photos", "Projects/pictures"]);
  await expect.poll(named).toEqual(["Projects/pictures/1.raw"]);
  expect(his.files).toEqual({ "a.md": "one" });
});

it("tells of a long file that has to stay here", async () => {
  const { mine } = await openFolder({ "Projects/a.md": "one" });
  // Longer than the 1000 bytes that go along in a frame, so the content takes the way of long
  // files. The header at its start has to keep it here on that way, too, and progress has to be
  // reported.
  mine.put("b.mp4", `---\nid: b\nprivate: true\n---\n${"b".repeat(2000)}`);
  await expect.poll(() => mine.told).toEqual([{ path: "Projects/b.mp4", reason: "private-note" }]);
});

it("keeps the name of a private note, whoever else uses it, so that nothing written there ever leaves", async () => {
  const { mine, his } = await openFolder({ "Projects/Secret.md": SECRET, "Projects/a.md": "one" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one" });
  his.put("Secret.md", "---\nid: his\n---\nhis words\n");
  // For the others his note is called Secret.md. It has another name only here, because the
  // private one was there first.
  await expect.poll(() => mine.files["Secret-2.md"]).toContain("his words");
  // A program that knows nothing of all this goes on where it was.
  mine.put("Secret.md", `${SECRET}more\n`);
  // If the name had gone over to his note here, these private words would now go out as a change
  // to it. The restart checks that the stored state says the same.
  await mine.endpoint.settled();
  await mine.stop();
  await mine.start();
  await mine.endpoint.settled();
  expect(mine.files).toMatchObject({ "Secret.md": `${SECRET}more\n`, "a.md": "one" });
  expect(his.files["Secret.md"]).toBe("---\nid: his\n---\nhis words\n");

  await mine.fs.rename("Projects/Secret.md", "Projects/Diary.md");
  mine.endpoint.look(["Projects/Secret.md", "Projects/Diary.md"]);
  // The private note has given the name up, so his gets the one that it has with the others. The
  // others notice nothing: a new name here isn't a new name in the share.
  await expect.poll(() => mine.files["Secret.md"]).toContain("his words");
  expect(Object.keys(mine.files).sort()).toEqual(["Diary.md", "Secret.md", "a.md"]);
  expect(Object.keys(his.files).sort()).toEqual(["Secret.md", "a.md"]);
});

it("keeps the name of what came into the owner's Inbox, although its folder is shared", async () => {
  const letter = "---\nid: mine\n---\ndear Anna\n";
  const { mine, his } = await openFolder({ [`${INBOX}Letter.md`]: letter, "Projects/a.md": "one" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one" });
  his.put("Inbox/Letter.md", "---\nid: his\n---\nhis words\n");
  await his.endpoint.settled();
  // Other than beside a private note, his file gets no second name here: it isn't taken in, and
  // the name is reported as taken. What is written into the letter afterwards stays out of the
  // share.
  await expect.poll(() => mine.progress.takenNames).toEqual([`${INBOX}Letter.md`]);
  mine.put("Inbox/Letter.md", `${letter}more\n`);
  await mine.endpoint.settled();
  expect(mine.files).toEqual({ "Inbox/Letter.md": `${letter}more\n`, "a.md": "one" });
  expect(his.files["Inbox/Letter.md"]).toContain("his words");
});

it("leaves a note where it is that became private, while the others move what they have of it", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "---\nid: a\n---\none\n" });
  await expect.poll(() => Object.keys(his.files)).toEqual(["a.md"]);
  mine.put("a.md", "---\nid: a\nprivate: true\n---\none\nhush\n");
  await expect.poll(() => mine.progress.withheldFiles).toHaveLength(1);
  await his.fs.rename("Work/Anna's/a.md", "Work/Anna's/b.md");
  his.endpoint.look(["Work/Anna's/a.md", "Work/Anna's/b.md"]);
  await his.endpoint.settled();
  his.put("c.md", "last");
  // The last note was sent after the move and is here, so the device has heard of the move. It
  // leaves the private note under the name that its owner gave it.
  await expect.poll(() => Object.keys(mine.files)).toEqual(["a.md", "c.md"]);

  mine.put("a.md", "---\nid: a\n---\none\nmore\n");
  // As soon as the note is shared again it follows the move it had missed, and its new line goes
  // to the others under the new name.
  await expect.poll(() => mine.files["b.md"]).toContain("more");
  await expect.poll(() => his.files["b.md"]).toContain("more");
  expect(Object.keys(mine.files).sort()).toEqual(["b.md", "c.md"]);
});

it("sends what a member wrote who could only read for a while, as soon as they may write again", async () => {
  const { anna, bert, mine, his } = await openFolder({ "Projects/a.md": "one" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one" });
  const { shares } = anna.core;
  // The server already counts him as a reader when he writes, but his device hasn't heard so and
  // sends the change, which is refused. It must not be forgotten over that.
  his.isBehind = true;
  shares.setRole(anna.userId, SHARE, bert.userId, "viewer");
  his.put("a.md", "two");
  // The status itself was dropped, so his device has learned this from something else that the
  // server said.
  await expect.poll(() => his.endpoint.isReadOnly).toBe(true);
  his.isBehind = false;
  shares.setRole(anna.userId, SHARE, bert.userId, "editor");
  await expect.poll(() => mine.files).toEqual({ "a.md": "two" });
});

it("gives nobody new a note that its owner has made private, and takes it from nobody who has it", async () => {
  const { core, anna, codec, mine, his } = await openFolder({ "Projects/a.md": "one", "Projects/b.md": "two" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one", "b.md": "two" });
  mine.put("a.md", "---\nprivate: true\n---\none, and what I think");
  // The others keep the last version that they were given, and are told that the note is
  // withdrawn. Nothing of the private text gets to them.
  await expect.poll(() => his.progress.withheldFiles).toEqual([{ path: "Work/Anna's/a.md", reason: "withdrawn" }]);
  expect(his.files["a.md"]).toBe("one");

  const cleo = new TestPerson(core, "cleo");
  anna.letIn(cleo, "editor");
  const hers = await new Device(cleo, codec, "Anna").start();
  await expect.poll(() => hers.files).toEqual({ "b.md": "two" });
  // He goes on for himself.
  his.put("a.md", "one\nmine");
  await his.endpoint.settled();
  await mine.endpoint.settled();
  expect(mine.files["a.md"]).toContain("what I think");
  expect(hers.files).toEqual({ "b.md": "two" });

  // Goes back to the common text "one": the owner adds a line above, and he has added one below
  // while the note was withdrawn. Everybody gets all three lines, also the one who joined in
  // between.
  mine.put("a.md", "zero\none");
  await expect.poll(() => hers.files["a.md"]).toBe("zero\none\nmine");
  await expect
    .poll(() => [mine, his].map(({ files }) => files["a.md"]))
    .toEqual(["zero\none\nmine", "zero\none\nmine"]);
});

it("gives nobody new the canvas and the pictures of a private note, until others may see them again", async () => {
  const { core, anna, codec, mine, his } = await openFolder({
    "Projects/a.md": "![](assets/my%20scan.png)",
    "Projects/a.canvas.json": "{}",
    "Projects/b.md": "![[shown.png]]",
    "Projects/assets/my scan.png": "scan",
    "Projects/assets/shown.png": "shown",
  });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(5);
  // The second picture is shown by b.md as well, which isn't private, so it stays shared. The
  // first one is shown only here and goes with the note, as does the canvas.
  mine.put("a.md", "---\nprivate: true\n---\n![](assets/my%20scan.png) ![[shown.png]]");
  const reason = "withdrawn";
  const kept = ["a.canvas.json", "assets/my scan.png", "a.md"].map((path) => ({ path: `Work/Anna's/${path}`, reason }));
  await expect.poll(() => his.progress.withheldFiles).toEqual(kept);

  const cleo = new TestPerson(core, "cleo");
  anna.letIn(cleo, "editor");
  const hers = await new Device(cleo, codec, "Anna").start();
  await expect.poll(() => Object.keys(hers.files).sort()).toEqual(["assets/shown.png", "b.md"]);
  expect(his.files["assets/my scan.png"]).toBe("scan");
  // Both change the picture while it is withdrawn. When b.md shows it too, it belongs to the share
  // again: the newcomer gets the owner's version, and he is asked, because his own differs from
  // that.
  his.put("assets/my scan.png", "his scan");
  mine.put("assets/my scan.png", "new scan");
  mine.put("b.md", "![[shown.png]] ![[my scan.png]]");
  await expect.poll(() => hers.files["assets/my scan.png"]).toBe("new scan");
  await expect.poll(() => his.progress.conflicts).toHaveLength(1);
  expect(his.progress.withheldFiles).toEqual(kept.filter(({ path }) => !path.endsWith(".png")));
  mine.put("a.md", "one");
  await expect.poll(() => hers.files["a.canvas.json"]).toBe("{}");
});

it.each([
  { now: "private", header: "private: true", there: "as it was" },
  { now: "private, and that others have changed", header: "private: true", there: "changed" },
  { now: "private, and that others have deleted", header: "private: true", there: "deleted" },
  { now: "locked, and that others have changed", header: LOCKED, there: "changed" },
])("sends nobody what pictures of a note became that is $now, all without a line", async ({ header, there }) => {
  const { anna, mine, his } = await openFolder({
    "Projects/a.md": "![[scan.png]]",
    "Projects/a.canvas.json": '["card.png"]',
    "Projects/b.md": "two",
    "Projects/card.png": "card",
    "Projects/scan.png": "scan",
  });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(5);
  // Everything the owner does below happens without a line. Only the next start sends something,
  // and by then the note is private and the pictures have changed.
  mine.endpoint.setConnected(false);
  // What the server has before the deletions. Comparing with it later shows when they have got
  // there, so that the owner's device finds them at its next start.
  const before = anna.connect().files;
  if (there === "changed") his.fs.put("Work/Anna's/a.md", "![[scan.png]]\nmore");
  const named = ["Work/Anna's/a.md", "Work/Anna's/a.canvas.json"];
  if (there === "deleted") for (const path of named) await his.fs.delete(path);
  his.endpoint.look(named);
  if (there === "deleted") {
    await expect.poll(() => anna.connect().files).not.toEqual(before);
  }
  mine.put("a.md", `---\n${header}\n---\n![[scan.png]]`);
  // Only the canvas names this picture. It is private because the note beside that canvas is.
  mine.put("card.png", "secret card");
  mine.put("scan.png", "secret scan");
  mine.put("b.md", "done");
  await mine.endpoint.settled();
  await mine.stop();
  await mine.start();
  await expect.poll(() => his.files["b.md"]).toBe("done");
  // The harmless note has arrived, but a picture that had to wait for something could still follow
  // it. This gives it another second.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(his.files).toMatchObject({ "card.png": "card", "scan.png": "scan" });
});

it.each(["moved out", "deleted"])(
  "sends nobody what pictures of a note became that its owner made private and %s, all without a line",
  async (end) => {
    const note = "---\nid: a\n---\n![[scan.png]]";
    const hidden = note.replace("id: a", "id: a\nprivate: true");
    const { mine, his } = await openFolder({ "Projects/a.md": note, "Projects/scan.png": "scan" });
    await expect.poll(() => Object.keys(his.files)).toHaveLength(2);
    mine.endpoint.setConnected(false);
    // In one case the private header is seen in the folder before the note is gone. In the other
    // the note leaves unseen, and only `privateOutside` tells that it is private elsewhere.
    if (end === "deleted") mine.put("a.md", hidden);
    await mine.endpoint.settled();
    await mine.stop();
    mine.before = "";
    if (end === "moved out") mine.privateOutside = hidden;
    await mine.fs.delete("Projects/a.md");
    mine.fs.put("Projects/scan.png", "secret scan");
    mine.fs.put("Projects/b.md", "done");
    await mine.start();
    const kept = [{ path: "Work/Anna's/scan.png", reason: "withdrawn" }];
    // He keeps the picture as it was and hears that it is withdrawn. The changed one has to stay
    // with the owner, although no note in the folder says any more that it is private.
    await expect.poll(() => his.progress.withheldFiles).toEqual(kept);
    expect(his.files["scan.png"]).toBe("scan");
  },
);

it("takes back the pictures of a private note however long nobody can tell whether another one shows them", async () => {
  const { mine, his } = await openFolder({ "Projects/a.md": "![[scan.png]]", "Projects/scan.png": "scan" });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(2);
  await mine.stop();
  const begin = Date.now();
  // Clock and timers both run a hundred times as fast, so long waits fit into the test and still
  // agree with each other.
  mine.now = () => begin + (Date.now() - begin) * 100;
  mine.setTimer = (work, ms) => setTimeout(work, ms / 100);
  await mine.start();
  // From here on the question whether a file is secret ends in an error instead of an answer,
  // because some note that can't be read may show it.
  mine.isInDoubt = true;
  mine.put("a.md", "---\nprivate: true\n---\n![[scan.png]]");
  await expect.poll(() => his.progress.withheldFiles).toMatchObject([{ path: "Work/Anna's/a.md" }]);
  // On the device's clock these are two minutes. However long the doubt lasts, it must not be
  // taken for an answer: the picture is withdrawn as soon as the note can be read again.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  mine.isInDoubt = false;
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(2);
});

it("keeps a private table here that another program copies, or moves and changes", async () => {
  const { mine, his } = await openFolder({
    "Projects/a.md": "---\nid: a\nprivate: true\n---\n![[pay.png]]",
    "Projects/pay.png": "my pay",
    "Projects/b.md": "two",
  });
  await expect.poll(() => his.files).toEqual({ "b.md": "two" });
  // No note names this copy, so only its content tells that it is the private picture.
  mine.put("copy.png", "my pay");
  await mine.endpoint.settled();
  // This copy takes a while.
  mine.put("pay copy.png", "my");
  // So far the file holds "my", which equals no private picture, and it stays like that for 2.5
  // seconds. Even so it must not go out, because the rest of the copy is still to come.
  await new Promise((resolve) => setTimeout(resolve, 2500));
  mine.put("pay copy.png", "my pay");
  await mine.endpoint.settled();
  // With this, the picture gets a new name and then a new content, so in the end neither of them
  // is known as private.
  await mine.fs.rename("Projects/pay.png", "Projects/raise.png");
  mine.put("raise.png", "my next pay");
  mine.endpoint.look(["Projects/pay.png"]);
  await mine.endpoint.settled();
  mine.put("c.png", "the team's");
  await expect.poll(() => his.files).toEqual({ "b.md": "two", "c.png": "the team's" });
  // These are the note, its two copies of the picture, and the picture under its new name.
  await expect.poll(() => mine.progress.withheldFiles).toHaveLength(4);
});

it.each([
  ["renames and changes", [["pay.png", "raise.png"]], "raise.png"],
  [
    "exchanges with that of the others, and changes",
    [
      ["pay.png", "x.png"],
      ["ours.png", "pay.png"],
      ["x.png", "ours.png"],
    ],
    "ours.png",
  ],
] as const)("keeps a private picture here that another program %s before anybody looks", async (_, moves, now) => {
  const { mine, his } = await openFolder({
    "Projects/a.md": "---\nid: a\nprivate: true\n---\n![[pay.png]]",
    "Projects/pay.png": "my pay",
    "Projects/b.md": "![[ours.png]]",
    "Projects/ours.png": "ours",
  });
  await expect.poll(() => his.files).toEqual({ "b.md": "![[ours.png]]", "ours.png": "ours" });
  // Waits until the device has seen the private note and picture for what they are. What it
  // remembers of that is all it has to go by later.
  await expect.poll(() => mine.progress.withheldFiles).toHaveLength(2);
  for (const [from, to] of moves) await mine.fs.rename(`Projects/${from}`, `Projects/${to}`);
  // Programs write a file anew, and give that its name.
  await mine.fs.write("Projects/new.tmp", bytesOf("my next pay"));
  await mine.fs.delete(`Projects/${now}`);
  await mine.fs.rename("Projects/new.tmp", `Projects/${now}`);
  // The endpoint is told only when everything has happened, and of all names at once, also of
  // those that were used just in between. It can't have seen a single step.
  mine.endpoint.look(moves.flat().map((name) => `Projects/${name}`));
  await mine.endpoint.settled();
  mine.put("c.md", "last");
  await expect.poll(() => his.files).toMatchObject({ "c.md": "last" });
  // Looks at the contents and not at the names, since the private picture could have gone out
  // under any of them, also as a new version of the shared one.
  expect(Object.values(his.files)).not.toContain("my next pay");
  expect(mine.files[now]).toBe("my next pay");
});

it("keeps a member's private picture here whose new name follows in a note of the others, also after a start", async () => {
  const { mine, his } = await openFolder({ "Projects/b.md": "two" });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(1);
  his.put("own.png", "own");
  his.put("chosen.png", "chosen");
  his.put("c.md", "---\nprivate: true\n---\n![[own.png]] ![[chosen.png]]");
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(3);
  // A note of the others happens to name his picture. That isn't his decision to share it, so it
  // stays where it is.
  mine.put("a.md", "![[own.png]]");
  await expect.poll(() => his.files["a.md"]).toBe("![[own.png]]");
  for (const [from, to] of [
    ["own.png", "first.png"],
    ["first.png", "last.png"],
  ]) {
    await his.fs.rename(`Work/Anna's/${from}`, `Work/Anna's/${to}`);
    his.endpoint.look([from, to].map((name) => `Work/Anna's/${name}`));
    await his.endpoint.settled();
    await his.stop();
    await his.start();
  }
  // The link only follows the two renames, so the picture stays his own. In b.md he shows the
  // other picture for the first time, in a note that everybody has, and that does share it.
  his.put("a.md", "![[last.png]]");
  his.put("b.md", "![[chosen.png]]");
  await expect.poll(() => mine.files["chosen.png"]).toBe("chosen");
  expect(mine.files).toEqual({ "a.md": "![[last.png]]", "b.md": "![[chosen.png]]", "chosen.png": "chosen" });
});

it("takes no private picture or canvas from anybody, whoever deletes theirs or makes another one", async () => {
  const note = "---\nid: a\n---\n![[scan.png]]";
  const { mine, his } = await openFolder({
    ...{ "Projects/a.md": note, "Projects/a.canvas.json": "{}", "Projects/b.md": "two" },
    ...{ "Projects/scan.png": "scan", "Projects/other.png": "other" },
  });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(5);
  mine.put("a.md", note.replace("id: a", "id: a\nprivate: true"));
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(3);
  const remove = async (device: Device, paths: readonly string[]) => {
    for (const path of paths) await device.fs.delete(path);
    device.endpoint.look(paths);
    await device.endpoint.settled();
  };
  // He deletes his copies of what was withdrawn. That concerns him alone: the owner's private
  // originals must stay as they are.
  await remove(his, ["Work/Anna's/scan.png", "Work/Anna's/a.canvas.json"]);
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(1);
  his.put("scan.png", "his scan");
  his.put("a.canvas.json", '{"his":1}');
  his.put("c.md", "last");
  // His new picture has the name of the private one, so it gets another name here. His new canvas
  // is not taken in at all, since the private note has a canvas beside it already.
  await expect.poll(() => mine.files).toMatchObject({ "c.md": "last", "scan-2.png": "his scan" });
  expect(mine.files).toMatchObject({ "scan.png": "scan", "a.canvas.json": "{}" });
  await remove(mine, ["Projects/a.md", "Projects/scan.png"]);
  mine.put("d.md", "done");
  // The owner has deleted what was private by then, so it isn't the others' concern: he keeps the
  // note that he was given once, and his own picture.
  await expect.poll(() => his.files).toMatchObject({ "d.md": "done", "a.md": note, "scan.png": "his scan" });
  // One that comes back from the trash has its name again, and another picture doesn't get it.
  await expect.poll(() => mine.files).toMatchObject({ "scan.png": "his scan" });
  // Asked with the hash of what is about to be written there. Only the content that the private
  // picture had gets its name back; for any other picture the shared one stays.
  const makeWay = (text: string) => mine.endpoint.leaveName("Projects/scan.png", sha256Hex(text));
  expect([await makeWay("new"), await makeWay("scan")]).toEqual([false, true]);
  mine.put("scan.png", "scan");
  await mine.endpoint.settled();
  expect(mine.files).toMatchObject({ "scan.png": "scan", "scan-2.png": "his scan" });
  expect(his.files).toMatchObject({ "scan.png": "his scan" });
});

it("tells which picture a note means whose name another one has here", async () => {
  const { core, anna, codec, mine, his } = await openFolder({
    "Projects/a.md": "---\nid: a\n---\n![[scan.png]]",
    "Projects/scan.png": "scan",
  });
  const cleo = new TestPerson(core, "cleo");
  anna.letIn(cleo, "editor");
  const hers = await new Device(cleo, codec, "Anna").start();
  for (const one of [his, hers]) await expect.poll(() => Object.keys(one.files)).toHaveLength(2);
  mine.put("a.md", "---\nid: a\nprivate: true\n---\n![[scan.png]]");
  for (const one of [his, hers]) await expect.poll(() => one.progress.withheldFiles).toHaveLength(2);
  await his.fs.delete("Work/Anna's/scan.png");
  his.endpoint.look(["Work/Anna's/scan.png"]);
  await expect.poll(() => his.progress.withheldFiles).toHaveLength(1);
  his.put("scan.png", "his scan");
  his.put("c.md", "![[scan.png]]");
  await expect.poll(() => mine.files).toMatchObject({ "c.md": "![[scan.png]]", "scan-2.png": "his scan" });
  // The name goes to different pictures on different devices. With the owner, the private one
  // keeps it and the new one gives way; here the new shared one has it, and the old copy that was
  // withdrawn gives way.
  await expect.poll(() => hers.files).toMatchObject({ "scan.png": "his scan", "scan-2.png": "scan" });
  const meant = ({ endpoint }: Device, folder: string) =>
    ["a.md", "c.md"].map((note) => endpoint.fileMeantBy(`${folder}/${note}`, `${folder}/scan.png`));
  // Whoever owns a private note tells by its header what it means.
  await expect.poll(() => meant(mine, "Projects")[1]).toBe("Projects/scan-2.png");
  // The old note means the old picture, which has another name here. For the new note the answer
  // is null, because the name that it writes is also the right one on this device.
  await expect.poll(() => meant(hers, "Anna")).toEqual(["Anna/scan-2.png", null]);
  // The way back: a file that was given another name here is called scan.png in the notes, so that
  // is the name to look for in them.
  expect(
    [mine, hers].map(({ endpoint }, at) => endpoint.namesInNotes(`${["Projects", "Anna"][at]}/scan-2.png`)),
  ).toEqual([["Projects/scan.png"], ["Anna/scan.png"]]);
});

it("publishes nothing that a reader changed or deleted, also once they may write", async () => {
  const { anna, bert, mine, his } = await openFolder({
    "Projects/a.md": "one",
    "Projects/b.md": "two",
    "Projects/c.md": "three",
  });
  const shared = { "a.md": "one", "b.md": "two", "c.md": "three" };
  await expect.poll(() => his.files).toEqual(shared);
  const { shares } = anna.core;
  shares.setRole(anna.userId, SHARE, bert.userId, "viewer");
  await expect.poll(() => his.endpoint.isReadOnly).toBe(true);
  // From here he does all that a reader can do to the folder: he changes, adds, deletes and
  // renames files. None of it may be taken for an edit later, when he is allowed to write.
  his.put("a.md", "one, for my eyes only");
  his.put("In/mine.md", "dear diary");
  // A private note stays where it is, with all that belongs to it.
  const own = { "Plan.md": "---\nid: plan\nprivate: true\n---\n", "Plan.canvas.json": "{}" };
  for (const [name, text] of Object.entries(own)) his.put(name, text);
  await his.fs.delete("Work/Anna's/b.md");
  await his.fs.rename("Work/Anna's/c.md", "Work/Anna's/d.md");
  his.endpoint.look(["Work/Anna's"]);
  await his.endpoint.settled();
  shares.setRole(anna.userId, SHARE, bert.userId, "editor");
  await expect.poll(() => his.endpoint.isReadOnly).toBe(false);
  // The deleted note is back, and the renamed one has its old name and no second copy. Only the
  // private note and its canvas are left of what he added.
  await expect.poll(() => his.files).toEqual({ ...shared, ...own });
  expect(mine.files).toEqual(shared);
  // Lies beside the shared folder and not in it. Nothing he wrote is lost, and nothing of it can
  // go out from there.
  expect(his.fs.texts()).toMatchObject({
    "Work/Anna's (not shared)/a.md": "one, for my eyes only",
    "Work/Anna's (not shared)/In/mine.md": "dear diary",
  });

  // From now on they write for everybody.
  his.put("a.md", "one more");
  await expect.poll(() => mine.files["a.md"]).toBe("one more");
});

it("brings the shared version back to a reader, and keeps theirs beside the folder without the others' words", async () => {
  const { anna, bert, mine, his } = await openFolder({ "Projects/a.md": "one\nend\n", "Projects/b.md": "two" });
  await expect.poll(() => Object.keys(his.files)).toHaveLength(2);
  anna.core.shares.setRole(anna.userId, SHARE, bert.userId, "viewer");
  await expect.poll(() => his.endpoint.isReadOnly).toBe(true);
  // Changes the very line that the owner changes next. As a reader he can't publish his version,
  // so both end up in his file with marks around them.
  his.put("a.md", "his\nend\n");
  await his.fs.delete("Work/Anna's/b.md");
  his.endpoint.look(["Work/Anna's/b.md"]);
  await his.endpoint.settled();
  mine.put("a.md", "hers\nend\n");
  await expect.poll(() => his.files["a.md"]).toContain("clash-start");
  await expect.poll(() => his.progress.changedHere).toEqual(["Work/Anna's/a.md", "Work/Anna's/b.md"]);
  // The list is taken once, before the first file is put back, so it doesn't matter that each step
  // shortens what progress reports. It names the changed file and the deleted one.
  for (const path of his.progress.changedHere!) await his.endpoint.backToShared(path);
  await expect.poll(() => his.files).toEqual({ "a.md": "hers\nend\n", "b.md": "two" });
  // Exactly what he had written, without the marks and without the owner's line that had been put
  // into his file.
  expect(his.fs.texts()["Work/Anna's (not shared)/a.md"]).toBe("his\nend\n");
  await expect.poll(() => his.progress.changedHere).toBeUndefined();
  expect(mine.files).toEqual(his.files);
});

it("tells with each change of a file who made it, and when", async () => {
  const { his, mine } = await openFolder({ "Projects/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n" });
  // Watches only from here on, so that the first publication of the note isn't among the calls.
  const seal = vi.spyOn(his.codec, "sealShareRevision");
  his.put("a.md", "two\n");
  await expect.poll(() => mine.files).toEqual({ "a.md": "two\n" });
  // The maker of the file stays the same with each change, and the editor is whoever made this
  // one. Both times go along as numbers.
  expect(seal.mock.lastCall).toMatchObject([
    { createdBy: "anna", editedBy: "bert", fileCreatedAt: expect.any(Number), createdAt: expect.any(Number) },
  ]);
});

it.each([
  ["theirs is the older one", 0, { "Trip.md": "anna", "Trip (bert).md": "bert" }],
  ["theirs came later", -60_000, { "Trip.md": "bert", "Trip (anna).md": "anna" }],
])("names the later of two new notes after its maker: %s", async (_, since, expected) => {
  const { mine, his } = await openFolder({ "Projects/a.md": "one\n" });
  await expect.poll(() => his.files).toEqual({ "a.md": "one\n" });
  await his.stop();
  // Without a shift the owner's note is the older one, since it was published first. With -60_000
  // his counts as a minute older. The older one keeps the name, and the later one gets that of its
  // maker.
  his.now = () => Date.now() + since;
  // Only his device can do this, so it also renames the owner's note when that is the later one.
  // File name and title change together, and the endpoint is told of both names.
  his.retitle = async (noteId, title) => {
    const [from, text] = Object.entries(his.fs.texts()).find(([, held]) => held.includes(`id: ${noteId}\n`))!;
    const to = `Work/Anna's/${title}.md`;
    await his.fs.rename(from, to);
    await his.fs.write(to, bytesOf(text.replace(/title: .*/, `title: ${title}`)));
    his.endpoint.look([from, to]);
  };
  const noteOf = (name: string) => `---\nid: ${name}\ntitle: Trip\n---\nby ${name}\n`;
  mine.put("Trip.md", noteOf("anna"));
  his.fs.put("Work/Anna's/Trip.md", noteOf("bert"));
  await mine.endpoint.settled();
  // His window is yet to read what was written there just now.
  vi.spyOn(PlainVault.prototype, "placeOf").mockResolvedValueOnce(null);
  await his.start();
  const makers = ({ files }: Device) =>
    Object.fromEntries(
      Object.entries(files).flatMap(([path, text]) => (path === "a.md" ? [] : [[path, /by (\w+)/.exec(text)?.[1]]])),
    );
  await expect.poll(() => makers(mine)).toEqual(expected);
  expect(makers(his)).toEqual(expected);
});

it("lets a canvas leave after its note, and has one that was never sent follow the note that others rename", async () => {
  const { mine, his } = await openFolder({ "Projects/Board.md": noteText("board", "Board", "") });
  await expect.poll(() => Object.keys(his.files)).toEqual(["Board.md"]);
  await his.stop();
  // The canvas lies beside a note that has had another name for the others since. It was never
  // sent, so his device has to move it along with the note before it can go out.
  his.fs.put("Work/Anna's/Board.canvas.json", '{"his":1}');
  await mine.fs.rename("Projects/Board.md", "Projects/Plan.md");
  mine.endpoint.look(["Projects/Board.md", "Projects/Plan.md"]);
  await mine.endpoint.settled();
  await his.start();
  await expect.poll(() => Object.keys(mine.files)).toEqual(["Plan.canvas.json", "Plan.md"]);
  expect(his.files).toEqual(mine.files);

  // Another program writes the note last.
  his.put("Trip.canvas.json", "{}");
  // The canvas counts as waiting, because its note may be written at any moment. It goes out by
  // itself once that is there.
  await expect.poll(() => his.progress).toMatchObject({ pendingLocal: 1, unseen: 0 });
  // Until then, its owner's vault needn't carry it to their other devices.
  expect(his.progress.withheldFiles).toEqual([]);
  his.put("Trip.md", noteText("trip", "Trip", ""));
  await expect.poll(() => Object.keys(mine.files)).toContain("Trip.canvas.json");
  expect(Object.keys(mine.files)).toContain("Trip.md");
});

it("says nothing of files whose folder isn't there", async () => {
  const fs = new MemoryVaultFs({ "Projects/a.md": "one" });
  const { fs: inside } = new MountedVault(new PlainVault(fs), () => "Projects");
  // A file that is missing from the folder is a plain null, and a missing folder is an error. If
  // both gave null, a folder that was moved away would look like one whose files were all deleted.
  expect(await inside.stat("b.md")).toBeNull();
  await fs.renameDir("Projects", "Elsewhere");
  await expect(inside.stat("a.md")).rejects.toThrow("isn't there");
  // Asks for the first entry by hand, as the error is expected from the first step of the walk.
  await expect(inside.walk()[Symbol.asyncIterator]().next()).rejects.toThrow("isn't there");
});
