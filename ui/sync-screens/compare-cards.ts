import { fileNameOf } from "../../shared/fs/paths";
import { isPlainObject, jsonEqual, type PlainObject } from "../../shared/json/values";
import { contentOf, layoutOf } from "../records/canvas/node-layout";
import { parseCanvas } from "../records/canvas/three-way-read";
import { normalizeItemCardTarget } from "../records/item-card/targets";

/** A card that only one version has, or that holds something else in each. Null where there is none. */
export interface CardDifference {
  readonly ours: string | null;
  readonly theirs: string | null;
}

export interface CardComparison {
  readonly differences: readonly CardDifference[];
  /** Cards that lie elsewhere, or have another size. */
  readonly moved: number;
  /** Cards that say the same, but look or work differently. */
  readonly restyled: number;
  /** There are more differences than are told. */
  readonly isCut: boolean;
}

const MAX_DIFFERENCES = 60;
/** Of one card, in characters. */
const MAX_TEXT = 4000;
const MAX_COMPARED = 200_000;
const MAX_DEPTH = 20;

/** What differs between two versions of a canvas, card by card. Null when one of them can't be read. */
export function compareCards(
  ours: string,
  theirs: string,
  titleOf: (noteId: string) => string | null,
): CardComparison | null {
  const [left, right] = [nodesIn(ours), nodesIn(theirs)];
  if (!left || !right) return null;
  const differences: CardDifference[] = [];
  let [moved, restyled] = [0, 0];
  for (const id of new Set([...left.keys(), ...right.keys()])) {
    const [mine, other] = [left.get(id), right.get(id)];
    if (mine && other && !jsonEqual(layoutOf(mine), layoutOf(other))) moved += 1;
    if (mine && other && jsonEqual(contentOf(mine), contentOf(other))) continue;
    const difference = { ours: mine ? textOf(mine, titleOf) : null, theirs: other ? textOf(other, titleOf) : null };
    if (difference.ours === difference.theirs) restyled += 1;
    else differences.push(difference);
  }
  const isLong = ({ ours, theirs }: CardDifference) => Math.max(ours?.length ?? 0, theirs?.length ?? 0) > MAX_TEXT;
  const isCut = differences.length > MAX_DIFFERENCES || differences.some(isLong);
  const shown = differences.slice(0, MAX_DIFFERENCES).map((card) => (isLong(card) ? shorten(card) : card));
  return { differences: shown, moved, restyled, isCut };
}

/** Leaves out what both have in common before their first difference. */
function shorten({ ours, theirs }: CardDifference): CardDifference {
  let at = 0;
  while (ours && theirs && at < ours.length && ours[at] === theirs[at]) at += 1;
  const start = Math.max((ours ?? "").lastIndexOf("\n", at - 1) + 1, at - MAX_TEXT / 2);
  const cut = (text: string | null) => text?.slice(start, start + MAX_TEXT) ?? null;
  return { ours: cut(ours), theirs: cut(theirs) };
}

function nodesIn(text: string): ReadonlyMap<string, PlainObject> | null {
  try {
    const canvas = parseCanvas(JSON.parse(text));
    return typeof canvas === "string" ? null : canvas.nodes;
  } catch {
    return null;
  }
}

/** What people read on a card. */
function textOf({ props }: PlainObject, titleOf: (noteId: string) => string | null): string {
  const lines: string[] = [];
  let room = MAX_COMPARED;
  const add = (text: string) => {
    if (room > 0 && text.trim() !== "") lines.push(text.slice(0, room));
    room -= text.length;
  };
  const walk = (value: unknown, depth: number) => {
    if (room <= 0 || depth > MAX_DEPTH) return;
    if (Array.isArray(value)) for (const element of value) walk(element, depth + 1);
    if (!isPlainObject(value)) return;
    const target = normalizeItemCardTarget(value);
    if (target) {
      if (target.kind === "asset") add(fileNameOf(target.path));
      else add(target.kind === "url" ? target.url : (titleOf(target.id) ?? "A note"));
      return;
    }
    for (const [name, member] of Object.entries(value)) {
      if (typeof member !== "string") walk(member, depth + 1);
      else if (READABLE.has(name)) add(member);
    }
  };
  walk(props, 0);
  return lines.join("\n") || "A card without words";
}

/** Members of a card that hold words. The rest are colours, names of things and settings. */
const READABLE = new Set(["title", "text", "label", "lastKnownText", "query"]);
