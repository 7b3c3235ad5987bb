/*
 * Builds the part of the sync screen that lists files which sync holds back, grouped by reason,
 * with buttons for what can be done. On each drawing, `groupsOf` turns the controller's status
 * into a fixed row of groups, and `showGroup` turns those that aren't empty into elements. The
 * element that `heldFiles` returns stays the same and only its children are replaced, so it can be
 * placed once. What was last drawn and which groups are opened lives in that call's closure.
 * Buttons pass their work to the controller, its review or the data layer through `run`, with one
 * line per group for its answers.
 */
import {
  fileNameOf,
  folderOf,
  portableComponentProblem,
  suggestPortableName,
  validateVaultRelativePath,
} from "../../shared/fs/paths";
import { compareNames } from "../../shared/name-order";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { showPromptDialog } from "../kit/dialogs";
import { holdsFile } from "../records/sync/held-files";
import { SHARE_REFUSALS } from "../records/sync/share-refusals";
import { DISK_FULL, MANY_GUEST_FILES, type SyncConflictSummary, type SyncStatus } from "../records/sync/sync-status";
import type { SyncController } from "../sync/runner/sync-controller";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { noteBeside } from "../vault/fs/classification";
import { refusalOfSharedName } from "../vault/fs/share-admission";
import { fileKeyOf } from "../vault/index/path-rules";
import { openConflictReviewModal } from "./conflict-review";
import { keepAllIncoming } from "./held-conflicts";
import { openClash } from "./open-beside";
import { nameOfAsked } from "./value-choices";
import type { SyncViewContext } from "./view-context";
import { buttons, hint, run } from "./view-parts";

/**
 * How many files a group names until somebody asks for all: of 25 files, 20 are named and 5 are
 * counted.
 */
const MAX_SHOWN = 20;

/** What was wrong with a change of another device. */
const PROBLEMS: Readonly<Record<string, string>> = {
  "cannot-be-written": "this device couldn't write it",
  "not-beside-its-notes": "it shows notes or files that aren't here",
  "content-unreachable": "its content couldn't be fetched",
  path: "it can't be used here",
  "new-path": "its new name can't be used here",
};
/**
 * Stands in for each problem that the table above doesn't know.
 */
const UNREADABLE = "it couldn't be read";

/**
 * The problem "path" covers two cases, so the name is checked again here: a kind of file that is
 * refused as unsupported gets a sentence of its own, and other paths get the one from the table.
 */
function describeProblem(path: string, problem: string): string {
  const isUnknownKind = problem === "path" && refusalOfSharedName(path) === "unsupported-type";
  return isUnknownKind ? "this version doesn't know its kind of file" : (PROBLEMS[problem] ?? UNREADABLE);
}

/** Files for one reason, and what can be done about it. */
interface HeldFiles {
  /**
   * These also serve as keys for `details`, `nameOf` and `actions`, so they have to be the real
   * paths, not the names that are shown.
   */
  readonly paths: readonly string[];
  /** How many there are besides. */
  readonly others?: number;
  /** What keeps them, and the way out. */
  readonly text: string;
  /**
   * By path, what is added to a file's name after a dash. A path without an entry shows its name
   * alone.
   */
  readonly details?: ReadonlyMap<string, string>;
  /** What people call a file of which they know no path. */
  readonly nameOf?: (path: string) => string;
  /** For all of them together. */
  readonly forAll?: { readonly label: string; readonly name: string; readonly act: () => Promise<void> };
  /**
   * The buttons of one row. `failure` is the paragraph that all buttons of the group share.
   */
  readonly actions?: (path: string, failure: HTMLElement) => readonly HTMLElement[];
}

/** The files that sync can't bring to the other devices, or from them, by name. Nothing while there are none. */
export function heldFiles({ controller, follow }: SyncViewContext, isOwnVault = true): HTMLElement {
  const element = buildElement("div", { class: "sync-held", hidden: true });
  /** The reasons of which somebody wants to see all files. */
  const whole = new Set<number>();
  // What was drawn last, as JSON, to compare the next drawing with.
  let shown = "";
  const draw = () => {
    const groups = groupsOf(controller.status(), controller, isOwnVault);
    // The opened groups belong in here: "Show all" changes nothing in the status, so without them
    // its redraw would end at the comparison below. Functions drop out of JSON, so a button can
    // outlive the status it was drawn from, and what its action needs from a newer one has to be
    // read at the click.
    const next = JSON.stringify([groups, [...whole]]);
    // The same again would take a button away under the pointer, and the answer beside it.
    if (next === shown) return;
    shown = next;
    // `reason` is the group's place in the full array, taken before the empty groups fall away. So
    // it still means the same group when others before it fill up or empty.
    const sections = groups.flatMap((group, reason) => {
      const showAll = () => {
        // Nothing takes this back, so the group stays opened as its files come and go.
        whole.add(reason);
        draw();
      };
      // A group may have no paths and still count files in `others`, as the undecided deletions
      // do. Passing null tells `showGroup` to name all files.
      return group.paths.length + (group.others ?? 0) > 0 ? showGroup(group, whole.has(reason) ? null : showAll) : [];
    });
    element.hidden = sections.length === 0;
    element.replaceChildren(...sections);
  };
  // Besides "Show all", nothing here calls `draw`, so the first contents come through `follow`
  // too.
  follow(draw);
  return element;
}

type Renames = Pick<VaultDataLayer, "renameVaultFile" | "renameFolder">;

/** All that there can be, in the same order each time. Most are empty. */
function groupsOf(status: SyncStatus, controller: SyncController, isOwnVault: boolean): readonly HeldFiles[] {
  // A list that the status leaves out counts as empty, so the groups below need no checks for
  // missing values.
  const { nonPortablePaths = [], unrepresentablePaths = [], blockedUploads = [], quarantinedRevisions = [] } = status;
  const { conflicts = [], withheldFiles = [], takenNames = [], unreadablePaths = [], waitingForRoom = 0 } = status;
  const { stuckUploads = [], changedHere = [], heldBack = [] } = status;
  const backToShared = async (path: string) => controller.review()?.backToShared?.(path);
  // A note without an id gets one, and goes then.
  // What has the same name in another form can't even be reached by its name.
  const isReached = (path: string) => path === path.normalize("NFC");
  // Gives two lists: paths that are in Unicode's composed form (NFC), and those that aren't. An
  // "é" stored as one character is in the first; the same letter stored as "e" and a separate
  // accent is in the second, which gets no Rename button.
  const [unportable, doubles] = [true, false].map((isWanted) => {
    return nonPortablePaths.filter((path) => isReached(path) === isWanted);
  }) as [string[], string[]];
  // What others get from the shared folder inside this one doesn't stay with anybody.
  const isTold = ({ reason }: (typeof withheldFiles)[0]) =>
    !["missing-note-identity", "of-another-share"].includes(reason);
  // Both the count and the names use this filtered list, so they can't disagree.
  const withheld = withheldFiles.filter(isTold);
  // The paths of the uploads that are blocked for one reason; the others add an empty array and
  // vanish.
  const blocked = (reason: string) => blockedUploads.flatMap((file) => (file.reason === reason ? file.path : []));
  const tooLarge = blocked("file-too-large");
  const full = blocked("storage-full");
  const { undecidedDeletions = 0, undecidedLeftovers = 0 } = status;
  const decide = { label: "Decide…", name: "Decide what becomes of them", act: () => controller.retryUploads() };
  // Not a list, just a length for `count`. With 1 named file and 4,000 waiting without a name, the
  // sentence speaks of 4,001.
  const withoutPlace = { length: full.length + waitingForRoom };
  const tooLong = blocked("wire-limit");
  const forAll = { label: "Try again", name: "Try again to send them", act: () => controller.retryUploads() };
  // `async` makes a promise of the call, as `actionButton` asks for, and turns an error thrown at
  // once into a rejection.
  const review = (path: string, failure: HTMLElement) => [
    actionButton("Review", `Review ${path}`, failure, async () => openConflictReviewModal(path, controller)),
  ];
  // Shared by the conflicts of one's own files and those of shared ones. The button for all of
  // them comes only with two or more, since a single file has its Review button.
  const toChoose = (files: typeof conflicts, text: string): HeldFiles => ({
    paths: files.map(({ path }) => path),
    text: `${text} in ways that can't be joined. Both versions are kept until you choose one.`,
    actions: review,
    ...(files.length > 1 && {
      forAll: {
        label: "Keep all incoming",
        name: "Keep all incoming versions",
        // With a newer version of the other device a conflict is another one, though the same files are listed.
        act: () => keepAllIncoming(controller, conflictsIn(files, controller.status())),
      },
    }),
  });
  // Changes from other devices that were set aside for one given problem.
  const waitingFor = (reason: string) =>
    quarantinedRevisions.flatMap(({ path, problem }) => (problem === reason ? path : []));
  const [withoutRoom, unwanted] = [waitingFor(DISK_FULL), waitingFor(MANY_GUEST_FILES)];
  // Files that have a group of their own for lack of room, for guests' files or for being held
  // back. Leaving them out of `unusable` keeps them from being listed twice with different advice.
  const isNamedElsewhere = (path: string) => [withoutRoom, unwanted, heldBack].some((paths) => paths.includes(path));
  const unusable = quarantinedRevisions.filter(({ path }) => !isNamedElsewhere(path));
  // Starts all of them at once. If one fails, the promise rejects with that error, but those
  // already started aren't stopped.
  const retryAll = async (paths: readonly string[]) =>
    void (await Promise.all(paths.map((path) => controller.retryQuarantinedRevision(path))));
  // Three kinds of conflict with different ways out: `asked` offers a choice of values, `whole` a
  // choice between versions of a file, and `clashed`, below, opens the note whose text holds both.
  const [asked, whole] = [conflicts.filter(({ values }) => values), conflicts.filter(holdsFile)];
  const clashed = conflicts.filter(({ isInText }) => isInText);
  // A conflict without `isShared` counts as one's own.
  const own = whole.filter(({ isShared }) => !isShared);
  const shared = whole.filter(({ isShared }) => isShared);
  // Groups have to stay in this array even when they are empty. Leaving one out by condition would
  // shift those after it, and an opened group would pass its "Show all" on to a neighbour.
  return [
    {
      paths: [],
      others: undecidedDeletions,
      text: `${count({ length: undecidedDeletions }, "1 file is", "files are")} gone from this vault’s folder. Elsewhere ${undecidedDeletions === 1 ? "it stays" : "they stay"} until you decide.`,
      forAll: decide,
    },
    {
      paths: [],
      others: undecidedLeftovers,
      text: `${count({ length: undecidedLeftovers }, "1 file was", "files were")} deleted on your other devices, and ${undecidedLeftovers === 1 ? "stays" : "stay"} here alone until you decide.`,
      forAll: decide,
    },
    toChoose(own, `${count(own, "1 file was", "files were")} changed on two devices`),
    toChoose(
      shared,
      `Sharing conflicts: ${count(shared, "1 file was", "files were")} changed by you and by somebody else`,
    ),
    {
      paths: asked.map(({ path }) => path),
      nameOf: nameOfAsked,
      actions: review,
      text: `${count(asked, "1 file has a value", "files have values")} that two devices changed at the same time. ${asked.length === 1 ? "It syncs" : "They sync"} on with the other device’s until you choose.`,
    },
    {
      paths: clashed.map(({ path }) => path),
      nameOf: nameOfAsked,
      text: `${count(clashed, "1 note has lines", "notes have lines")} that two devices changed at the same time. Both versions stand in the text until you choose.`,
      actions: (path, failure) => [
        actionButton("Open", `Open ${path}`, failure, async () => openClash(path, controller.deps.data)),
      ],
    },
    {
      paths: changedHere,
      text: `${count(changedHere, "1 file was", "files were")} changed on this device, where you can only read. The others don’t see that. The shared version can come back, and yours is kept beside the folder.`,
      actions: (path, failure) => [
        actionButton("Back to shared", `Bring back the shared version of ${path}`, failure, () => backToShared(path)),
      ],
    },
    {
      paths: unportable,
      text: `${count(unportable, "1 file has a name", "files have names")} your phone and the web app can't store, so ${unportable.length === 1 ? "it isn't synced. Rename it to sync it" : "they aren't synced. Rename them to sync them"}.`,
      actions: (path, failure) => [
        actionButton("Rename", `Rename ${path}`, failure, () => askForName(path, controller.deps.data)),
      ],
    },
    {
      paths: doubles,
      text: `${count(doubles, "1 file has the name of another one beside it", "files have the names of others beside them")}, written with other characters, so ${doubles.length === 1 ? "it isn't" : "they aren't"} synced. Another program can rename ${doubles.length === 1 ? "it" : "them"}.`,
    },
    {
      paths: unrepresentablePaths,
      text: `${count(unrepresentablePaths, "1 file", "files")} can't be stored or opened on this device and ${unrepresentablePaths.length === 1 ? "isn't" : "aren't"} synced here. Rename ${unrepresentablePaths.length === 1 ? "it where it" : "them where they"} can be opened, such as the desktop app or your computer's file manager (for example, remove ":" from the name), to sync ${unrepresentablePaths.length === 1 ? "it" : "them"}.`,
    },
    {
      paths: takenNames,
      text:
        takenNames.length === 1
          ? "1 file isn't on this device, because another file here has its name. Rename the one here, and the other comes."
          : `${takenNames.length.toLocaleString()} files aren't on this device, because other files here have their names. Rename those here, and the others come.`,
    },
    {
      paths: unreadablePaths,
      text: `${count(unreadablePaths, "1 file", "files")} can't be read, so ${unreadablePaths.length === 1 ? "it isn't" : "they aren't"} synced. Another program may have ${unreadablePaths.length === 1 ? "it" : "them"} open, or the system doesn't allow it. Sync keeps trying.`,
    },
    {
      paths: withoutRoom,
      text: `This device’s disk is full, so ${count(withoutRoom, "1 file waits", "files wait")} on your account. Make room, and ${withoutRoom.length === 1 ? "it comes" : "they come"} by ${withoutRoom.length === 1 ? "itself" : "themselves"}.`,
      forAll: {
        label: "Try again",
        name: "Try again to store them here",
        act: () => retryAll(withoutRoom),
      },
    },
    {
      paths: unwanted,
      text: `People you share folders with have brought more than 1 GB to this device. ${count(unwanted, "1 more file waits", "more files wait")} until you agree.`,
      forAll: { label: "Let them in", name: "Let their files come to this device", act: () => retryAll(unwanted) },
    },
    {
      paths: unusable.map(({ path }) => path),
      text: `${count(unusable, "1 change from another device was", "changes from another device were")} set aside because it can't be applied on this device. The files below were not changed here, and everything else keeps syncing. If a newer version of the app has been installed, try Retry.`,
      details: new Map(unusable.map(({ path, problem }) => [path, describeProblem(path, problem)])),
      actions: (path, failure) => [
        actionButton("Retry", `Retry ${path}`, failure, () => controller.retryQuarantinedRevision(path)),
        actionButton("Dismiss", `Dismiss notice for ${path}`, failure, () =>
          controller.dismissQuarantinedRevision(path),
        ),
      ],
    },
    {
      paths: heldBack,
      text: `${count(heldBack, "1 file was", "files were")} changed on this device and on another one, whose version can't be used here yet. Until then, what you write there stays on this device.`,
      details: new Map(quarantinedRevisions.map(({ path, problem }) => [path, describeProblem(path, problem)])),
      // Makes the same call as Retry in the group above, but offers no Dismiss. The details come
      // from all set-aside changes, and a held-back path that isn't among them is named without
      // one.
      actions: (path, failure) => [
        actionButton("Try again", `Try again to join ${path}`, failure, () =>
          controller.retryQuarantinedRevision(path),
        ),
      ],
    },
    {
      paths: tooLarge,
      text: `${count(tooLarge, "1 file is", "files are")} too large to sync. Files of up to 256 MB reach your other devices; make ${tooLarge.length === 1 ? "it" : "them"} smaller, or copy ${tooLarge.length === 1 ? "it" : "them"} there yourself.`,
      forAll,
    },
    {
      paths: stuckUploads,
      text: `${count(stuckUploads, "1 long file doesn’t", "long files don’t")} get to the account server, though sent again and again. Your line may be too slow, or a proxy before the server refuses such uploads: ask whoever runs it. Sync keeps trying.`,
    },
    {
      paths: tooLong,
      text: `${count(tooLong, "1 file has a path", "files have paths")} too long to sync. Give ${tooLong.length === 1 ? "it" : "them"} a shorter name, or move ${tooLong.length === 1 ? "it" : "them"} to a folder further up.`,
    },
    {
      paths: full,
      others: waitingForRoom,
      // A shared folder takes its owner's room, whoever writes in it. The server's own disk may be what is full.
      text: isOwnVault
        ? `Your account or its server is full, so ${count(withoutPlace, "1 file waits", "files wait")} on this device. Delete what you no longer need, confirm your e-mail address if you haven’t yet, or ask whoever runs the server for room. Sync goes on by itself.`
        : `The account of this folder’s owner or its server is full, so ${count(withoutPlace, "1 file waits", "files wait")} on this device. Once there is room, sync goes on by itself.`,
      forAll,
    },
    {
      paths: withheld.map(({ path }) => path),
      text: `${count(withheld, "1 file", "files")} in shared folders ${withheld.length === 1 ? "stays" : "stay"} with you. The others don't see ${withheld.length === 1 ? "it" : "them"}.`,
      details: new Map(withheld.map(({ path, reason }) => [path, SHARE_REFUSALS[reason].text])),
      // Only two reasons lead to a button: a duplicate id, and a private file that isn't bound to
      // a note. For others, such as a private note, the row just says why.
      actions(path, failure) {
        // Surely found, since `showGroup` calls this only with paths from this same list.
        const { reason } = withheld.find((file) => file.path === path)!;
        if (reason === "duplicate-note-identity") {
          const act = () => setApart(path, controller.deps.data);
          return [actionButton("Make it its own note", `Make ${path} its own note`, failure, act)];
        }
        // What belongs to a note goes where the note goes.
        if (reason !== "private-asset" || noteBeside(path) !== path) return [];
        const act = async () => controller.review()?.reveal(path);
        return [actionButton("Share it", `Let the others see ${path}`, failure, act)];
      },
    },
  ];
}

/** The present conflicts of files that are listed. */
function conflictsIn(
  files: readonly SyncConflictSummary[],
  { conflicts = [] }: SyncStatus,
): readonly SyncConflictSummary[] {
  // Matches by path and not by id, because the id may have changed since the list was drawn. A
  // conflict that has ended meanwhile drops out, and one of a file that wasn't listed isn't swept
  // along.
  return conflicts.filter((one) => holdsFile(one) && files.some(({ path }) => path === one.path));
}

/**
 * `one` is the whole phrase with its number, while `many` gets the number put before it: a length
 * of 1 gives "1 file is", and 4000 gives "4,000 files are" where commas part the thousands. It
 * takes anything with a length, so a bare number can be wrapped.
 */
function count({ length }: { readonly length: number }, one: string, many: string): string {
  return length === 1 ? one : `${length.toLocaleString()} ${many}`;
}

/** Names the first files of a group, and a way to see the others; all of them without `showAll`. */
function showGroup(
  { paths, others = 0, text, details, nameOf, actions, forAll }: HeldFiles,
  showAll: (() => void) | null,
): readonly HTMLElement[] {
  // One line for the whole group, placed last. Its role lets screen readers announce a text that
  // appears there later.
  const failure = buildElement("p", { class: "settings-hint", role: "status" });
  // `toSorted` leaves the group's own array as it was. The limit comes after sorting, so the first
  // 20 by name are shown, not the first 20 that arrived.
  const named = paths.toSorted(compareNames).slice(0, showAll ? MAX_SHOWN : paths.length);
  // Without paths the group's text already gives the number, so no "more" line follows. Otherwise
  // unnamed files are added: 25 paths with 20 named leave 5, and 1 named path with 4,000 others
  // leaves 4,000.
  const rest = paths.length === 0 ? 0 : paths.length - named.length + others;
  const rows = named.map((path) => {
    // Dropping what is missing before joining avoids a dash with nothing behind it.
    const name = [nameOf?.(path) ?? path, details?.get(path)].filter(Boolean).join(" — ");
    return buildElement("li", null, buildElement("span", { text: name }), buttons(actions?.(path, failure)));
  });
  // "Show all" depends on paths that were cut off, not on `rest`: files known only by number would
  // still have no names after a click.
  return [
    hint(text),
    buildElement("ul", { class: "sync-held-files" }, rows),
    ...(rest > 0 ? [hint(`…and ${rest.toLocaleString()} more.`)] : []),
    ...(showAll && named.length < paths.length
      ? [buttons(createButton({ label: "Show all", small: true, onClick: showAll }))]
      : []),
    ...(forAll ? [buttons(actionButton(forAll.label, forAll.name, failure, forAll.act))] : []),
    failure,
  ];
}

/**
 * Many rows carry the same short label, so `name`, which mostly holds the path, tells the buttons
 * apart for screen readers.
 */
function actionButton(label: string, name: string, failure: HTMLElement, act: () => Promise<void>): HTMLElement {
  const button = createButton({
    label,
    small: true,
    attributes: { "aria-label": name },
    // The handler can use `button` although it is still being created here, since it runs only on
    // a click.
    onClick: () => run(button, failure, act),
  });
  return button;
}

/** Gives a note an id that no other file has. The one that people see keeps its own, and the copies of it get new ones. */
async function setApart(path: string, data: Pick<VaultDataLayer, "ensureId" | "getFile" | "listHiddenCopies">) {
  const copies = data.listHiddenCopies();
  // If the listed path is itself a hidden copy, it alone is given an id. If it is the note that
  // people see, this stays empty and the copies that share its id are taken instead.
  const itself = copies.filter((copy) => copy.path === path);
  const id = data.getFile(fileKeyOf(path))?.id;
  const others = copies.filter((copy) => copy.id === id);
  // One after another: a failure ends the loop, and the copies after it aren't touched. With
  // Plans/Plan.md as the visible note, Copy of plan.md gets its id first, then Plans/Copy.md.
  for (const copy of itself.length > 0 ? itself : others) await data.ensureId(fileKeyOf(copy.path));
}

async function askForName(path: string, data: Renames): Promise<void> {
  // The name at fault may be that of a folder, and then the whole folder is renamed. Heading,
  // message and call all follow from this one path.
  const odd = oddPartOf(path);
  const name = fileNameOf(odd);
  const isFile = odd === path;
  const what = isFile ? "file" : "folder";
  const typed = await showPromptDialog({
    heading: `Rename ${what}`,
    message: `Your phone and the web app can't store "${name}". Choose a name they can.`,
    defaultValue: suggestPortableName(name).normalize("NFC"),
    confirmText: "Rename",
    // Checked without outer spaces, because the name is also trimmed before it is used.
    validate: (value) => problemOf(value.trim(), what),
  });
  const next = typed?.trim();
  // Nothing happens when the dialog gave no answer or the name is unchanged.
  if (next === undefined || next === name) return;
  try {
    await (isFile ? data.renameVaultFile(odd, next) : data.renameFolder(odd, next));
  } catch {
    // Replaces the error with a sentence that names the file or folder, and passes it on to
    // whoever runs the button.
    throw new Error(`Could not rename "${name}". Please retry.`);
  }
}

/** The path up to the name that keeps the file here: its own, or that of a folder above it. */
function oddPartOf(path: string): string {
  // If no single name is refused, the file itself is the one to rename.
  let odd = path;
  // Climbs from the file to the top folder, and each refused name replaces the one before, so the
  // highest wins. For "Notes?/Plan?.md", with both names refused, that is "Notes?"; the file's own
  // name is left for a later rename.
  for (let part = path; part !== ""; part = folderOf(part)) {
    if (validateVaultRelativePath(fileNameOf(part)) === null) odd = part;
  }
  return odd;
}

/**
 * Null means that the name will do. The slash has its own message, as it would turn one name into
 * a path.
 */
function problemOf(name: string, what: string): string | null {
  if (name === "") return `Enter a ${what} name.`;
  if (name.includes("/")) return 'The name cannot contain "/".';
  return portableComponentProblem(name) ? 'Remove < > : " | ? * \\ and any trailing space or dot.' : null;
}
