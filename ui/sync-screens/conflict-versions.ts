/*
 * Builds the elements that show two versions of one file in columns, with the text both began with
 * in the middle where there is one to read. The path decides the way: images are drawn, ink goes
 * to showPages, canvases go to showCards, and the rest is read as text, locked notes through the
 * caller's openLocked. Local stands at index 0 and incoming at index 1 throughout, and helpers
 * find the opposite side as 1 - index. A null text or cell means there is nothing to show, and
 * beside fills such a cell so that the columns stay under their heads.
 */
import { fileNameOf } from "../../shared/fs/paths";
import { harmlessPicture } from "../../shared/pictures/harmless-picture";
import { buildElement } from "../kit/build-element";
import { formatSize } from "../kit/format-size";
import { decodeUtf8 } from "../note/text/decode-utf8";
import { parseFrontmatter } from "../note/text/frontmatter-reader";
import { patchNoteFile } from "../note/text/note-file";
import { formatHistoryTime } from "../note-actions/history-text";
import { isLockedNoteHeader } from "../records/locked-notes/locked-note-file";
import { LIVE_BUNDLE_FILE } from "../records/plugin-api/constants";
import { storedLiveText } from "../records/plugin-api/live-text";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { syncedFileKind } from "../records/sync/path-kinds";
import { compareTexts, MAX_SHOWN, markEdits, type TextPiece } from "../sync/conflicts/compare-texts";
import { assetMimeTypeForPath } from "../vault/fs/admission";
import { looksBinary } from "../viewers/decode-text";
import { compareCards } from "./compare-cards";
import { describePageDifferences } from "./compare-pages";
import { hint } from "./view-parts";

interface Side {
  readonly name: string;
  /** Null for what both began with. */
  readonly origin: string | null;
  readonly version: ReviewedVersion;
}

export interface ComparedFile {
  readonly path: string;
  /** The other version is of somebody with whom the file is shared. */
  readonly isShared: boolean;
  /** What a note is called to which a card leads. */
  titleOf(noteId: string): string | null;
  /** What a locked version says. Undefined while its password is missing. */
  openLocked(text: string): Promise<string | undefined>;
}

/**
 * Both versions of a file beside each other: pictures and handwriting as they are, of texts and canvases what differs,
 * and of all else the facts. Between two texts stands the `accepted` one that both began with.
 */
export async function compareVersions(
  { path, isShared, titleOf, openLocked }: ComparedFile,
  local: ReviewedVersion,
  incoming: ReviewedVersion,
  accepted: ReviewedVersion | null = null,
): Promise<readonly HTMLElement[]> {
  const sides: readonly [Side, Side] = [
    { name: isShared ? "Your version" : "Local", origin: "this device", version: local },
    { name: isShared ? "Incoming version" : "Incoming", origin: "another device", version: incoming },
  ];
  const [mine, other] = sides.map(({ name }) => name) as [string, string];
  const heads = beside(sides.map(headOf));
  // A path without a known type gives "", which fails the image test and goes on to the kinds
  // below.
  const type = assetMimeTypeForPath(path) ?? "";
  if (type.startsWith("image/")) {
    const pictures = sides.map(async (side) => {
      const { content } = side.version;
      // A side without bytes keeps its place as null, so the other picture stays under its own
      // head.
      return content.availability === "available" ? showPicture(path, side, content.bytes, type) : null;
    });
    return [heads, beside(await Promise.all(pictures))];
  }
  const kind = syncedFileKind(path);
  if (kind === "ink") return [heads, ...(await showPages(sides))];
  const read = async (version: ReviewedVersion): Promise<ReadVersion> => {
    // Only notes are tried as locked ones. Everything else goes straight to textOf.
    const sealed = kind === "note" ? sealedText(version) : null;
    if (sealed === null) return { text: textOf(path, version), isLocked: false };
    const text = await openLocked(sealed);
    // A missing password leaves the text null but isLocked true, which is how describeLocks tells
    // it from a deleted file.
    return { text: text === undefined ? null : underTitleOf(sealed, text), isLocked: true };
  };
  const readSides = await Promise.all([read(local), read(incoming)]);
  const [ours, theirs] = readSides.map(({ text }) => text) as [string | null, string | null];
  // Null without an accepted version, and also when that one is binary or locked: it isn't sent
  // through openLocked. The middle column is then left out altogether.
  const before = accepted && textOf(path, accepted);
  if (kind === "canvas") return [heads, ...showCards([mine, other], ours, theirs, titleOf)];
  const locks = describeLocks(readSides, isShared);
  // The assertion on accepted holds because before can only be a string if accepted was given.
  const between = before === null ? [] : [headOf({ name: ACCEPTED, origin: null, version: accepted! })];
  const headsOfTexts = beside([headOf(sides[0]), ...between, headOf(sides[1])]);
  // An empty text counts as nothing to show here, like null, so its cell holds the lock hint or
  // stays blank.
  if (ours === null || theirs === null) {
    // What can be read on one side alone is shown as it is.
    const whole = [ours, theirs].map((text, index) => (text ? showWhole(text, sides[index]!.name) : locks[index]!));
    // With no text and no lock hint on either side, the plain two-column heads are all that is
    // returned, even if an accepted text exists.
    if (!whole.some(Boolean)) return [heads];
    // The accepted text goes in the middle under the same condition as its head above. Both rows
    // need the same number of cells, or texts would stand under the wrong names.
    return [headsOfTexts, beside([whole[0]!, ...(before === null ? [] : [showWhole(before, ACCEPTED)]), whole[1]!])];
  }
  const { differences, isCut } = compareTexts(ours, theirs, before);
  return [
    headsOfTexts,
    ...(locks.some(Boolean) ? [beside(locks)] : []),
    ...differences.flatMap(({ lines, before: then, ...pieces }) => [
      hint(`${mine} line ${lines[0]} / ${other} line ${lines[1]}`),
      beside([
        showText(pieces.ours, mine),
        ...(then === undefined ? [] : [showWhole(then, ACCEPTED)]),
        showText(pieces.theirs, other),
      ]),
    ]),
    ...(isCut ? [hint(LIMITED)] : []),
  ];
}

interface ReadVersion {
  /** Null for no file, and for what can't be read here. */
  readonly text: string | null;
  readonly isLocked: boolean;
}

/** What somebody should know before they keep a locked version. Nothing, where both are and can be read here. */
function describeLocks(sides: readonly ReadVersion[], isShared: boolean): readonly (HTMLElement | null)[] {
  return sides.map(({ isLocked, text }, index) => {
    const other = sides[1 - index]!;
    // Two locked versions need no hint where this one could be read. If its password is missing,
    // the hint appears even though the other is locked, too.
    if (!isLocked || (other.isLocked && text !== null)) return null;
    // Others who share the file keep what they have of it.
    const endsOther = !isShared && !other.isLocked && other.text !== null;
    // For example, a locked local note against a readable incoming one gets the long warning if
    // the file isn't shared, and the short sentence if it is. A deleted other side gets the short
    // one as well, since nothing of it would be lost.
    return hint(endsOther ? `This version is locked. ${LOCKED_ALONE}` : "This version is locked.");
  });
}

const ACCEPTED = "Version before";
const LOCKED_ALONE = "If you keep only this one, the other is gone for good, also from History.";
const LIMITED =
  "This preview is limited to keep the app responsive. Choose Reconcile later if you need to inspect more before deciding.";

/** Of canvases, the cards that differ. */
function showCards(
  [mine, other]: readonly [string, string],
  ours: string | null,
  theirs: string | null,
  titleOf: (noteId: string) => string | null,
): readonly HTMLElement[] {
  // Cards are compared only if both texts could be read. Otherwise the caller shows the heads
  // alone.
  const cards = ours === null || theirs === null ? null : compareCards(ours, theirs, titleOf);
  if (!cards) return [];
  const absent = () => hint("Not in this version.");
  const { differences, moved, restyled, isCut } = cards;
  return [
    ...differences.map((card) => {
      // A card missing on one side is compared with "", but those marks are not used: show takes
      // the plain text unless the card is on both sides. A card that is new as a whole would
      // otherwise be marked from end to end.
      const pieces = markEdits(card.ours ?? "", card.theirs ?? "");
      const isOnBoth = card.ours !== null && card.theirs !== null;
      const show = (text: string | null, marked: readonly TextPiece[], name: string) =>
        text === null ? absent() : showText(isOnBoth ? marked : [{ text, differs: false }], name);
      return beside([show(card.ours, pieces.ours, mine), show(card.theirs, pieces.theirs, other)]);
    }),
    ...(moved > 0 ? [hint(`${cardsThat(moved, "lies", "lie")} elsewhere, or in another size.`)] : []),
    ...(restyled > 0 ? [hint(`${cardsThat(restyled, "looks or works", "look or work")} differently.`)] : []),
    ...(isCut ? [hint(LIMITED)] : []),
  ];
}

function cardsThat(count: number, one: string, many: string): string {
  // With "lies" and "lie", 1 gives "1 card lies" and 3 gives "3 cards lie". The caller adds the
  // rest of the sentence.
  return count === 1 ? `1 card ${one}` : `${count.toLocaleString()} cards ${many}`;
}

/** In layout pixels: half of the dialog. */
const PAGE_WIDTH = 420;

async function showPages(sides: readonly Side[]): Promise<readonly HTMLElement[]> {
  // Loaded on demand, so the ink code is asked for only once handwriting is compared.
  const [{ parseInkDocumentInSlices }, { drawComparedPage }] = await Promise.all([
    import("../records/ink/ink-document"),
    import("../ink/previews/page-picture"),
  ]);
  // A sheet that can't be parsed becomes null instead of failing the whole comparison, so the
  // other one can still be drawn.
  const sheets = await Promise.all(
    sides.map(({ version: { content } }) =>
      content.availability === "available" ? parseInkDocumentInSlices(content.bytes).catch(() => null) : null,
    ),
  );
  // Each sheet is drawn against the opposite one, so both have to be parsed before either is
  // drawn.
  const pages = await Promise.all(
    sheets.map((sheet, index) => sheet && drawComparedPage(sheet, sheets[1 - index] ?? null, PAGE_WIDTH)),
  );
  const cells = pages.map((page, index) => {
    if (!page) return null;
    page.picture.setAttribute("aria-label", `${sides[index]!.name} handwriting`);
    // 0 own strokes gives the sentence about every stroke, 1 gives "1 stroke is only in this
    // version." and 4 gives "4 strokes are only in this version."
    const own = page.ownStrokes;
    const count = own === 1 ? "1 stroke is" : `${own.toLocaleString()} strokes are`;
    const text = own === 0 ? "Every stroke is in the other version, too." : `${count} only in this version.`;
    // The stroke count is shown only if both pages were drawn. Beside a missing page it would
    // compare with nothing.
    return buildElement("div", { class: "conflict-page" }, page.picture, pages.every(Boolean) && hint(text));
  });
  const [mine, other] = sheets;
  const more = mine && other ? describePageDifferences(mine, other) : null;
  return [beside(cells), ...(more ? [hint(more)] : [])];
}

function beside(cells: readonly (HTMLElement | null)[]): HTMLElement {
  return buildElement(
    "div",
    { class: cells.length > 2 ? "conflict-versions conflict-versions--three" : "conflict-versions" },
    cells.map((cell) => cell ?? buildElement("span")),
  );
}

function headOf({ name, origin, version: { content, time } }: Side): HTMLElement {
  const size = content.availability === "available" ? content.bytes.length : null;
  // The size comes from the bytes if they are here, and from the recorded byteLength if they are
  // unavailable. An absent file has none.
  const length = content.availability === "unavailable" ? content.byteLength : size;
  // Facts that don't apply are false and are filtered out before joining, so an unknown time
  // leaves no stray separator. The head with a null origin is built only when its text could be
  // read, so it never reaches the "Deleted on" branch.
  const facts =
    content.availability === "absent"
      ? [`Deleted on ${origin}`]
      : [
          origin === null ? "Before you both changed it" : `From ${origin}`,
          time !== null && formatHistoryTime(new Date(time).toISOString()),
          length !== null && formatSize(length),
        ];
  return buildElement(
    "div",
    null,
    buildElement("h3", { text: name }),
    buildElement("p", { class: "settings-hint", text: facts.filter(Boolean).join(" · ") }),
  );
}

async function showPicture(path: string, { name }: Side, bytes: Uint8Array, type: string): Promise<HTMLElement> {
  // The object URL keeps the picture's data alive until it is revoked. That has to wait for load
  // or error, because revoking it earlier would leave the image without a source.
  const address = URL.createObjectURL(await harmlessPicture(bytes, type));
  const letGo = () => URL.revokeObjectURL(address);
  return buildElement("img", {
    class: "conflict-picture",
    alt: `${name}: ${fileNameOf(path)}`,
    src: address,
    onLoad: letGo,
    onError: letGo,
  });
}

/** Null for no file, and for what people can't read. */
export function textOf(path: string, { content }: ReviewedVersion): string | null {
  if (content.availability !== "available" || looksBinary(content.bytes)) return null;
  // The bundle is recognised by file name alone. If storedLiveText finds nothing in it, the file
  // is read like any other text.
  const plugin = fileNameOf(path) === LIVE_BUNDLE_FILE ? storedLiveText(content.bytes) : null;
  if (plugin !== null) return plugin;
  const text = decodeUtf8(content.bytes);
  // Locked notes give null, so their sealed form is not taken for readable text. EditedNote relies
  // on this, too, when it decides whether a note can be edited.
  return isLocked(text) ? null : text;
}

/** The file of a locked note as it lies on the disk. Null for any other. */
function sealedText({ content }: ReviewedVersion): string | null {
  const text = content.availability === "available" ? decodeUtf8(content.bytes) : null;
  return isLocked(text) ? text : null;
}

/** A locked note is renamed outside its sealed text. */
function underTitleOf(sealed: string, text: string): string {
  const { title } = parseFrontmatter(sealed).data;
  const { data, content } = parseFrontmatter(text);
  // The title outside wins: with "Trip" on the sealed file and "Plan" in the opened text, the
  // result says "Trip". Without a title outside, the opened text stays untouched.
  return title === undefined ? text : patchNoteFile(text, { ...data, title }, content);
}

function isLocked(text: string | null): boolean {
  return text !== null && isLockedNoteHeader(parseFrontmatter(text).data);
}

function showWhole(text: string, name: string): HTMLElement {
  return showText([{ text: text.slice(0, MAX_SHOWN), differs: false }], name);
}

function showText(pieces: readonly TextPiece[], name: string): HTMLElement {
  // The tabindex lets people reach a long text by keyboard and scroll it.
  return buildElement(
    "pre",
    { class: "conflict-text", tabindex: "0", role: "group", "aria-label": name },
    pieces.map(({ text, differs }) => (differs ? buildElement("mark", { text }) : text)),
  );
}
