import { cloneJson, type PlainObject } from "../../../shared/json/values";
import type { BlockFence } from "../../note/structure/block-fences";
import { normalizeAggregateWidget } from "../canvas/aggregate-widget";
import { normalizeSearchConfig } from "../search/search-config";
import { AGGREGATE_BLOCK, REGION_BLOCK, SEARCH_BLOCK } from "./constants";
import { normalizeRegionProps } from "./regions";

/** What a note's blocks file holds of a kind of block. */
export interface BlockKind {
  /** The type of its entries there. Null where the fence doesn't say it: each plug-in has types of its own. */
  readonly type: string | null;
  /** Its settings, as far as they can be read. */
  readonly readProps: (stored: PlainObject) => PlainObject;
}

export const BLOCK_KINDS: Readonly<Record<BlockFence, BlockKind>> = {
  "quimbel-region": { type: REGION_BLOCK, readProps: (stored) => ({ ...normalizeRegionProps(stored) }) },
  "quimbel-search": {
    type: SEARCH_BLOCK,
    readProps: (stored) => ({ ...normalizeSearchConfig(stored), ...unavailability(stored) }),
  },
  "quimbel-aggregate": {
    type: AGGREGATE_BLOCK,
    readProps: (stored) => ({ ...normalizeAggregateWidget(stored), ...unavailability(stored) }),
  },
  "quimbel-plugin": { type: null, readProps: cloneJson },
};

const BY_TYPE = new Map(Object.values(BLOCK_KINDS).map((kind) => [kind.type, kind]));

/** The kind of a stored block, or undefined for one of a later version. */
export function blockKindOf(type: string): BlockKind | undefined {
  return BY_TYPE.get(isPluginBlockType(type) ? null : type);
}

/** Whether a type is the global id of a plug-in's contribution, as in "reading-list:shelf". */
function isPluginBlockType(type: string): boolean {
  return /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*:[^\s:]+$/.test(type);
}

/** In a shared workspace a live view is marked as one that can't run there. */
function unavailability(stored: PlainObject): { readonly unavailable?: true } {
  return stored["unavailable"] === true ? { unavailable: true } : {};
}
