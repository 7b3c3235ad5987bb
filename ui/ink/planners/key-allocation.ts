import { allocateSiblingKey, compareInkSiblings, type OrderedRecord } from "../../records/ink/order-keys";
import type { InkAllocation, InkCommand, InkSiblingScope } from "../contracts/command";

/** Order keys for the new records of one plan. Where there is no room for them, the siblings get new keys first. */
export interface KeyAllocationBatch {
  /** The siblings count when their scope is first asked for; later the batch knows better. */
  allocator(scope: InkSiblingScope, siblings: readonly OrderedRecord[]): KeyAllocator;
  finish(actions: readonly InkCommand[]): readonly InkCommand[];
}

/** The key may still change until the plan is finished, so the record itself belongs into the command. */
export type KeyAllocator = (id: string, beforeId?: string | null) => InkAllocation;

interface Allocated {
  readonly id: string;
  orderKey: string;
}

interface Scope {
  readonly scope: InkSiblingScope;
  readonly known: ReadonlySet<string>;
  siblings: Allocated[];
  isRekeyed: boolean;
  readonly allocate: KeyAllocator;
}

export function createKeyAllocationBatch(): KeyAllocationBatch {
  const scopes = new Map<string, Scope>();
  return {
    allocator(scope, siblings) {
      const key = JSON.stringify(scope);
      let entry = scopes.get(key);
      if (!entry) {
        entry = openScope(scope, siblings);
        scopes.set(key, entry);
      }
      return entry.allocate;
    },
    finish(actions) {
      const rekeys = [...scopes.values()]
        .filter(({ isRekeyed }) => isRekeyed)
        .map(({ scope, known, siblings }): InkCommand => {
          const keys = siblings.filter(({ id }) => known.has(id)).map(({ id, orderKey }) => ({ id, orderKey }));
          return { kind: "rekey", scope, keys };
        });
      return [...rekeys, ...actions];
    },
  };
}

function openScope(scope: InkSiblingScope, present: readonly OrderedRecord[]): Scope {
  const entry: Scope = {
    scope,
    known: new Set(present.map(({ id }) => id)),
    siblings: present.map(({ id, orderKey }) => ({ id, orderKey })).sort(compareInkSiblings),
    isRekeyed: false,
    allocate(id, beforeId) {
      const { orderKey, rekeys } = allocateSiblingKey(entry.siblings, beforeId);
      const keys = new Map(rekeys.map((record) => [record.id, record.orderKey]));
      // New records take their keys in place: the commands that hold them follow.
      for (const sibling of entry.siblings) sibling.orderKey = keys.get(sibling.id) ?? sibling.orderKey;
      entry.isRekeyed ||= rekeys.length > 0;
      const allocation = { id, orderKey };
      entry.siblings = [...entry.siblings, allocation].sort(compareInkSiblings);
      return allocation;
    },
  };
  return entry;
}
