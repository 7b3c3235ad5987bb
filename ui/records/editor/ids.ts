/** The kinds of things in a blocks file that have an id. */
export type BlockIdKind = "block" | "region" | "slot" | "plugin" | "widget";

export function freshBlockId(kind: BlockIdKind): string {
  return `${kind}-${crypto.randomUUID()}`;
}
