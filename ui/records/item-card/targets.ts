import { isPlainObject } from "../../../shared/json/values";
import { cardAssetPath } from "./asset-path";

/** What a card stands for. */
export type ItemTarget =
  | { readonly kind: "meta"; readonly id: string }
  | { readonly kind: "asset"; readonly path: string }
  | { readonly kind: "url"; readonly url: string }
  | { readonly kind: "block"; readonly id: string; readonly blockId: string };

/** Every kind of target of this version. */
export const ITEM_TARGET_KINDS: readonly string[] = ["meta", "asset", "url", "block"] satisfies ItemTarget["kind"][];

/** The target that a stored value names, or null when it names none. */
export function normalizeItemCardTarget(value: unknown): ItemTarget | null {
  if (!isPlainObject(value)) return null;
  switch (value["kind"]) {
    case "meta": {
      const id = trimmedText(value["id"]);
      return id ? { kind: "meta", id } : null;
    }
    case "asset": {
      const path = cardAssetPath(value["path"]);
      return path ? { kind: "asset", path } : null;
    }
    case "url": {
      const url = trimmedText(value["url"]);
      return url ? { kind: "url", url } : null;
    }
    case "block": {
      const id = trimmedText(value["id"]);
      const blockId = trimmedText(value["blockId"]);
      return id && blockId ? { kind: "block", id, blockId } : null;
    }
    default:
      return null;
  }
}

export function sameItemTarget(a: ItemTarget | null, b: ItemTarget | null): boolean {
  return canvasTargetKey(a) === canvasTargetKey(b);
}

/** One text for each distinct target; the empty text for none. Cards of one target share what they show. */
export function canvasTargetKey(target: ItemTarget | null): string {
  switch (target?.kind) {
    case undefined:
      return "";
    case "meta":
      return `meta:${target.id}`;
    case "asset":
      return `asset:${target.path}`;
    case "url":
      return `url:${target.url}`;
    case "block":
      // A block id holds no blank, so the last blank always parts the two.
      return `block:${target.id} ${target.blockId}`;
  }
}

function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
