/*
 * Settles a three-way merge of an event's note without merging the provider's facts line by line.
 * Each side is split into its provider header, its managed block and the text around that block.
 * The header and block are then taken whole from the side with the higher authority, and the three
 * surrounding texts are handed back for an ordinary text merge. Doubt about identity or order ends
 * in a conflict rather than a guess.
 */
import { CALENDAR_LEGACY_FILE_SCHEMA_VERSION } from "../../../shared/calendar/constants";
import { fileNameOf } from "../../../shared/fs/paths";
import { compareText } from "../../../shared/json/values";
import type { NoteFrontmatter } from "../../note/text/records";
import {
  type AnyCalendarFrontmatter,
  calendarProjectionFromFrontmatter,
  isManagedCalendarNote,
} from "./event-frontmatter";
import { splitManagedCalendarBody } from "./managed-body";

export interface CalendarMergeSide {
  readonly frontmatter: NoteFrontmatter;
  readonly body: string;
}

export interface CalendarMergeInput {
  readonly path: string;
  readonly base: CalendarMergeSide;
  readonly ours: CalendarMergeSide;
  readonly theirs: CalendarMergeSide;
}

export type CalendarMergeResult =
  | { readonly kind: "not-calendar" }
  | { readonly kind: "conflict"; readonly reason: CalendarMergeConflict }
  | {
      readonly kind: "clean";
      /** What the provider says, all from the newer side. */
      readonly providerFrontmatter: AnyCalendarFrontmatter;
      readonly managedBody: string;
      /** The bodies with a placeholder in place of the block, to be merged as text. */
      readonly baseBodyTemplate: string;
      readonly oursBodyTemplate: string;
      readonly theirsBodyTemplate: string;
    };

export type CalendarMergeConflict =
  | "invalid managed calendar projection"
  | "managed calendar identity mismatch"
  | "managed calendar authority is ambiguous"
  | "managed calendar authority would regress";

/**
 * Chooses whose provider facts hold when two devices changed the note of an event, and makes the rest ready to be
 * merged as ordinary text.
 */
export function mergeCalendarEventNote({ path, ...sides }: CalendarMergeInput): CalendarMergeResult {
  // One managed side is enough to go on; from there all three must be readable, or the result is a
  // conflict.
  const managed = [sides.base, sides.ours, sides.theirs].filter((side) => isManagedCalendarNote(side.frontmatter));
  if (managed.length === 0) return { kind: "not-calendar" };
  const [base, ours, theirs] = [readSide(sides.base), readSide(sides.ours), readSide(sides.theirs)];
  if (!base || !ours || !theirs) return conflict("invalid managed calendar projection");
  const { id, calendarEventKey } = ours.provider;
  const isSameEvent = [base, theirs].every(
    ({ provider }) => provider.id === id && provider.calendarEventKey === calendarEventKey,
  );
  // The file name must match the id too, so a note that was renamed on its own isn't merged.
  if (!isSameEvent || fileNameOf(path) !== `${id}.md`) {
    return conflict("managed calendar identity mismatch");
  }
  const order = compareCalendarAuthority(ours.provider, theirs.provider);
  if (order === null) return conflict("managed calendar authority is ambiguous");
  // On a tie ours is taken, since order, schema and projection hash are then equal.
  const winner = order >= 0 ? ours : theirs;
  // The winner must not be older than the base. With feed versions 7 in base, 5 in ours and 6 in
  // theirs, theirs wins but still conflicts. The same version as the base with another hash gives
  // null and conflicts too.
  const progress = compareCalendarAuthority(base.provider, winner.provider);
  if (progress === null || progress > 0) return conflict("managed calendar authority would regress");
  return {
    kind: "clean",
    providerFrontmatter: winner.provider,
    managedBody: winner.managedBody,
    baseBodyTemplate: base.bodyTemplate,
    oursBodyTemplate: ours.bodyTemplate,
    theirsBodyTemplate: theirs.bodyTemplate,
  };
}

function conflict(reason: CalendarMergeConflict): CalendarMergeResult {
  return { kind: "conflict", reason };
}

function readSide({ frontmatter, body }: CalendarMergeSide) {
  const provider = calendarProjectionFromFrontmatter(frontmatter);
  const parts = splitManagedCalendarBody(body);
  // Falsy when either part can't be read, so a header never goes on without its block.
  return provider && parts && { provider, ...parts };
}

/** 1 when `a` is newer, -1 when it is older, 0 when both say the same, null when nobody can tell. */
export function compareCalendarAuthority(a: AnyCalendarFrontmatter, b: AnyCalendarFrontmatter): -1 | 0 | 1 | null {
  // Looking at `a` alone suffices: the flag matters only once both schemas are equal, as a higher
  // schema wins before any time or version is compared.
  const isLegacy = a.calendarSchema === CALENDAR_LEGACY_FILE_SCHEMA_VERSION;
  const order =
    a.calendarSchema !== b.calendarSchema
      ? a.calendarSchema - b.calendarSchema
      : isLegacy
        ? compareText(a.calendarProviderUpdatedAt, b.calendarProviderUpdatedAt) || compareText(a.updated, b.updated)
        : feedVersionOf(a) - feedVersionOf(b);
  if (order !== 0) return order > 0 ? 1 : -1;
  // Equal order with different hashes means two differing projections, neither provably newer.
  return a.calendarProjectionHash === b.calendarProjectionHash ? 0 : null;
}

function feedVersionOf(frontmatter: AnyCalendarFrontmatter): number {
  // A header without a feed version counts as 0, behind any positive one.
  return "calendarFeedVersion" in frontmatter ? frontmatter.calendarFeedVersion : 0;
}
