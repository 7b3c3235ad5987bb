/*
 * Works out, as patches, how piles are made, opened, closed, changed and ended. A pile is a node
 * of its own whose props list its members from the top down, and `homes`, the rectangles to which
 * cards return. Expanding turns the node into a pill and stores what collapsing needs to undo
 * that: the size of the face and the homes of cards that were moved. Cards that leave a pile go
 * through `release`, which extends a patch instead of starting one, so that several piles can
 * change in a single step.
 */
import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import { DEFAULT_PILE_SIZE, FRAME_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { isPileableType, normalizePileProps, textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked, nextCanvasNodeId } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import { besideFrames } from "../arrange/beside-frames";
import { layoutArrangement } from "../arrange/layouts";
import { framesByChild, inReadingOrder } from "../arrange/selection";
import type { CanvasNodeChange, CanvasPatch, CanvasPlan, PileReason } from "../contracts/patch";
import { boundsOf } from "../editor/node-forms";
import { PILE_GRID_GAP, PILE_GRID_OFFSET, PILE_REGION_PADDING, PILL_GAP, PILL_HEIGHT, PILL_MAX_WIDTH } from "./limits";

// Each operation works out a change of the canvas and leaves the nodes as they are.

type PilePlan<Reason extends PileReason, More extends object = object> = CanvasPlan<Reason, More>;

/** Gathers the selected cards under one face. They stay where they lie, hidden, and come out there again. */
export function createPile(
  nodes: readonly CanvasNode[],
  selectedIds: Iterable<string>,
  { title = "" }: { readonly title?: string } = {},
): PilePlan<"too-few" | "spans-frames", { readonly pileId: string; readonly skippedLocked: number }> {
  const selected = new Set(selectedIds);
  // Ids without a node and nodes of a type that can't be piled drop out silently; locked cards
  // stay in this list so that they can be counted as skipped.
  const selection = nodes.filter((node) => selected.has(node.id) && isPileableType(node.type));
  const cards = inReadingOrder(selection.filter((node) => !isCanvasNodeLocked(node)));
  const [top] = cards;
  if (!top || cards.length < 2) return blocked("too-few");
  const frames = framesByChild(nodes);
  const frame = frames.get(top.id);
  // Cards outside any frame give undefined here and so match each other. One card inside a frame
  // and one outside do not.
  if (cards.some(({ id }) => frames.get(id) !== frame)) return blocked("spans-frames");

  const memberIds = cards.map(({ id }) => id);
  // The face takes the place and size of the first card in reading order. `homes` is empty because
  // no card has been moved.
  const pile: CanvasNode = {
    id: nextCanvasNodeId("pile"),
    type: PILE_NODE,
    ...arrowNodeRect(top),
    props: { title, memberIds, collapsed: true, homes: {} },
  };
  // A card is to be in one pile only, so the members leave their older piles in the same patch.
  // The new pile is not among `nodes` yet and can't lose them here.
  const released = releaseFromOtherPiles(nodes, memberIds, { ...EMPTY_PATCH, add: [pile] });
  const patch = frame ? withFrameChild(released, frame, pile.id) : released;
  return { status: "ok", patch, pileId: pile.id, skippedLocked: selection.length - cards.length };
}

/** Shows the cards of a pile where they lie, or with "grid" laid out beside it. */
export function expandPile(
  nodes: readonly CanvasNode[],
  pileId: string,
  mode: "restore" | "grid" = "restore",
): PilePlan<"missing" | "locked-pile" | "already-expanded"> {
  const pile = findPile(nodes, pileId);
  if (!pile) return blocked("missing");
  if (pile.isLocked) return blocked("locked-pile");
  if (!pile.isCollapsed) return blocked("already-expanded");

  const { face } = pile;
  const cards = cardsOf(nodes, pile.memberIds);
  // Locked members stay where they lie, even in a grid.
  const laidOut = mode === "grid" ? cards.filter((card) => !isCanvasNodeLocked(card)) : [];
  // A face at x 0 with a width of 200 puts the start of the grid at 248, level with the top of the
  // face.
  const origin = { x: face.x + face.width + PILE_GRID_OFFSET, y: face.y };
  const grid = besideFrames(nodes, layoutArrangement(laidOut, "grid", PILE_GRID_GAP, origin));
  const moves = new Map(grid.map((move) => [move.id, move]));
  const pill = pillFor(face);
  // Spans the pill and every card, at its new place if the grid moves it and otherwise where it
  // lies now.
  const region = widened(
    boundsOf([pill, ...cards.map((card) => ({ ...arrowNodeRect(card), ...placeOf(moves.get(card.id)) }))]),
    PILE_REGION_PADDING,
  );
  const set: Record<string, CanvasNodeChange> = {};
  for (const { id, x, y } of moves.values()) set[id] = { x, y };
  // The pill takes over the node's own size, so that of the face is kept in the props. Homes are
  // the rectangles from before the grid. With "restore" there are none, so cards dragged while the
  // pile is open stay where they were dragged to.
  set[pileId] = {
    ...pill,
    props: {
      ...pile.node.props,
      collapsed: false,
      homes: Object.fromEntries(laidOut.map((card) => [card.id, arrowNodeRect(card)])),
      region,
      faceSize: { width: face.width, height: face.height },
    },
  };
  return ok({ ...EMPTY_PATCH, set });
}

/** Puts the cards of a pile back to where they came from, and hides them under its face. */
export function collapsePile(
  nodes: readonly CanvasNode[],
  pileId: string,
): PilePlan<"missing" | "locked-pile" | "already-collapsed"> {
  const pile = findPile(nodes, pileId);
  if (!pile) return blocked("missing");
  if (pile.isLocked) return blocked("locked-pile");
  if (pile.isCollapsed) return blocked("already-collapsed");
  // Both values describe the open pile only and are left out of the props that are written back. A
  // pile without a stored face size gets the default one.
  const { faceSize = DEFAULT_PILE_SIZE, region: _, ...props } = pile.props;
  const { width, height } = faceSize;
  const { x, y } = pile.face;
  // Reverses `pillFor`: a face at y 100 has its pill at 48, and 48 + 40 + 12 is 100 again. If the
  // pill was moved meanwhile, the face follows it. The homes are emptied because the cards are
  // back.
  const set = {
    ...homecoming(pile),
    [pileId]: {
      ...{ x, y: y + PILL_HEIGHT + PILL_GAP, width, height },
      props: { ...props, collapsed: true, homes: {} },
    },
  };
  return ok({ ...EMPTY_PATCH, set });
}

/** Takes cards out of a pile. They stay where they lie. A pile without cards goes. */
export function removeFromPile(
  nodes: readonly CanvasNode[],
  pileId: string,
  cardIds: readonly string[],
): PilePlan<"missing"> {
  const pile = findPile(nodes, pileId);
  // The homes of these cards are dropped with their membership, so a card taken out of a grid
  // stays at its place in the grid.
  return pile ? ok(release(EMPTY_PATCH, pile, new Set(cardIds))) : blocked("missing");
}

/** Ends a pile. Its cards go back to where they came from. */
export function dissolvePile(nodes: readonly CanvasNode[], pileId: string): PilePlan<"missing" | "locked-pile"> {
  const pile = findPile(nodes, pileId);
  if (!pile) return blocked("missing");
  if (pile.isLocked) return blocked("locked-pile");
  // Cards without a home get no change and show up where they lie.
  return ok({ ...EMPTY_PATCH, set: homecoming(pile), remove: [pileId] });
}

/**
 * Puts cards on top of a pile. `homes` tells where a card lay before it was dragged there: that is where it comes out
 * again.
 */
export function addToPile(
  nodes: readonly CanvasNode[],
  pileId: string,
  cardIds: readonly string[],
  homes: Readonly<Record<string, CanvasPoint>> = {},
): PilePlan<"missing" | "locked-pile" | "nothing-to-add"> {
  const pile = findPile(nodes, pileId);
  if (!pile) return blocked("missing");
  if (pile.isLocked) return blocked("locked-pile");
  const members = new Set(pile.memberIds);
  // Repeated ids count once, and the order of `cardIds` is kept, so the first that can join
  // becomes the top card.
  const joining = cardsOf(nodes, [...new Set(cardIds)]).filter(
    (card) => isPileableType(card.type) && !isCanvasNodeLocked(card) && !members.has(card.id),
  );
  if (joining.length === 0) return blocked("nothing-to-add");

  const set: Record<string, CanvasNodeChange> = {};
  const newHomes: Record<string, CanvasRect> = { ...pile.homes };
  for (const card of joining) {
    const home = Object.hasOwn(homes, card.id) ? placeOf(homes[card.id]) : null;
    // An open pile shows the card where it is and keeps its home for later: the given place, or
    // else the present one. A closed pile hides the card, so it can go to the given place at once
    // and needs no entry in `homes`.
    if (!pile.isCollapsed) newHomes[card.id] = { ...arrowNodeRect(card), ...home };
    else if (home) set[card.id] = home;
  }
  const joiningIds = joining.map(({ id }) => id);
  const patch = releaseFromOtherPiles(nodes, joiningIds, { ...EMPTY_PATCH, set }, pileId);
  const memberIds = [...joiningIds, ...pile.memberIds];
  const props = { ...pile.node.props, memberIds, homes: newHomes };
  return ok({ ...patch, set: { ...patch.set, [pileId]: { ...patch.set[pileId], props } } });
}

/** Extends a patch so that cards leave every pile but one. */
export function releaseFromOtherPiles(
  nodes: readonly CanvasNode[],
  cardIds: readonly string[],
  patch: CanvasPatch,
  exceptPileId?: string,
): CanvasPatch {
  const leaving = new Set(cardIds);
  // The patch is handed from pile to pile, so two piles that each lose a card both end up in it.
  // Piles that hold none of the cards are not touched.
  return nodes.reduce((extended, node) => {
    if (node.type !== PILE_NODE || node.id === exceptPileId) return extended;
    const pile = readPile(node);
    return pile.memberIds.some((id) => leaving.has(id)) ? release(extended, pile, leaving) : extended;
  }, patch);
}

/**
 * Shared by the operations as their starting point. They spread it into new objects; its arrays
 * and `set` must not be changed in place.
 */
const EMPTY_PATCH: CanvasPatch = { add: [], set: {}, remove: [] };

/**
 * A pile node as the operations read it. `props` are the normalized ones, while `node.props` are
 * those that the node holds.
 */
interface Pile {
  readonly node: CanvasNode;
  readonly props: ReturnType<typeof pilePropsOf>;
  /** Its place and size: those of the face, or of the pill while it is expanded. */
  readonly face: CanvasRect;
  readonly memberIds: readonly string[];
  readonly homes: Readonly<Record<string, CanvasRect>>;
  readonly isCollapsed: boolean;
  readonly isLocked: boolean;
}

function findPile(nodes: readonly CanvasNode[], id: string): Pile | null {
  const node = nodes.find((candidate) => candidate.id === id);
  // The id of another kind of node counts as a missing pile.
  return node?.type === PILE_NODE ? readPile(node) : null;
}

function readPile(node: CanvasNode): Pile {
  const props = pilePropsOf(node);
  const { memberIds, homes, collapsed } = props;
  const isLocked = isCanvasNodeLocked(node);
  return { node, props, face: arrowNodeRect(node), memberIds, homes, isCollapsed: collapsed, isLocked };
}

function pilePropsOf({ props }: CanvasNode) {
  return normalizePileProps(props) as typeof props & {
    readonly memberIds: readonly string[];
    readonly homes: Readonly<Record<string, CanvasRect>>;
    readonly collapsed: boolean;
    readonly faceSize?: { readonly width: number; readonly height: number };
  };
}

/**
 * Starts from the pile as it is on the canvas, not from what the patch already says of its
 * members. Releasing the same pile twice into one patch would therefore bring back those that the
 * first call took out.
 */
function release(patch: CanvasPatch, pile: Pile, leaving: ReadonlySet<string>): CanvasPatch {
  const { id, props } = pile.node;
  const memberIds = pile.memberIds.filter((member) => !leaving.has(member));
  if (memberIds.length === 0) {
    // An emptied pile is removed, and a change already set for it is dropped, so that its id is
    // not in both `set` and `remove`.
    const { [id]: _, ...set } = patch.set;
    return { ...patch, set, remove: [...patch.remove, id] };
  }
  const homes = Object.fromEntries(Object.entries(pile.homes).filter(([member]) => !leaving.has(member)));
  return { ...patch, set: { ...patch.set, [id]: { ...patch.set[id], props: { ...props, memberIds, homes } } } };
}

function withFrameChild(patch: CanvasPatch, frame: CanvasNode, childId: string): CanvasPatch {
  if (frame.type !== FRAME_NODE) return patch;
  const childIds = [...new Set([...textIds(frame.props["childIds"]), childId])];
  // Replaces whatever the patch had set for the frame. That loses nothing in createPile, where
  // `set` holds only changes of piles by then.
  return { ...patch, set: { ...patch.set, [frame.id]: { props: { ...frame.props, childIds } } } };
}

function homecoming({ homes, memberIds }: Pile): Record<string, CanvasNodeChange> {
  // Goes by the members, so a home left over from a card that is no longer one moves nothing. A
  // home is a whole rectangle: the card gets its former size back as well as its place.
  return Object.fromEntries(memberIds.flatMap((id) => (Object.hasOwn(homes, id) ? [[id, homes[id]!] as const] : [])));
}

function cardsOf(nodes: readonly CanvasNode[], ids: readonly string[]): CanvasNode[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Keeps the order of `ids`, not that of the canvas, and passes over ids without a node.
  return ids.flatMap((id) => byId.get(id) ?? []);
}

function placeOf(point: CanvasPoint | undefined): CanvasPoint | null {
  // Takes the place alone, so that a size the point may carry doesn't overwrite the card's. Null
  // adds nothing when it is spread.
  return point ? { x: point.x, y: point.y } : null;
}

/** The pill stands so that collapsing brings the face back to where it was. */
function pillFor(face: CanvasRect): CanvasRect {
  // A face 320 wide gets a pill of 220; one of 180 keeps its width.
  return {
    x: face.x,
    y: face.y - PILL_HEIGHT - PILL_GAP,
    width: Math.min(face.width, PILL_MAX_WIDTH),
    height: PILL_HEIGHT,
  };
}

function widened({ x, y, width, height }: CanvasRect, by: number): CanvasRect {
  return { x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by };
}

function ok(patch: CanvasPatch) {
  return { status: "ok", patch } as const;
}

/**
 * The type parameter keeps the exact reason, so that each operation's return type can name just
 * the refusals it gives.
 */
function blocked<Reason extends PileReason>(reason: Reason) {
  return { status: "blocked", reason } as const;
}
