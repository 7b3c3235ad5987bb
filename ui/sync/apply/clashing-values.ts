import { jsonEqual } from "../../../shared/json/values";
import type { RemoteApplyContext } from "../../records/sync/apply";
import type { ValueClash, ValueClashes } from "../../records/sync/manifest";
import type { MemberPath } from "../../records/sync/merge-outcome";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { readMember } from "../merge/member-values";
import { conflictIdOf } from "../safety/conflict-state";

/** What becomes of a file while somebody is asked about values in it. */
export interface ClashingRevision {
  readonly path: string;
  /** The file's number. */
  readonly file: string;
  readonly revId: string;
  /** What was asked about until now. */
  readonly asked: ValueClashes | undefined;
  /** What both sides have changed this time. */
  readonly members: readonly MemberPath[];
  readonly before: { readonly bytes: Uint8Array; readonly hash: string };
  readonly after: { readonly bytes: Uint8Array; readonly hash: string };
}

/**
 * The values about which somebody is to be asked after a revision. Whoever goes on with one elsewhere knows nothing of the
 * question, so that it stays, with their latest value. Who gives it anew here has answered it.
 */
export async function clashesAfter(
  context: Pick<RemoteApplyContext, "revisions">,
  { path, file, revId, asked, members, before, after }: ClashingRevision,
): Promise<ValueClashes | undefined> {
  const isNew = (member: MemberPath) => members.some((other) => jsonEqual(other, member));
  const open: ValueClash[] = [];
  for (const clash of asked?.values ?? []) {
    const { member } = clash;
    const here = readMember(path, before.bytes, member);
    // An older copy of the note, which it joins in a shared folder, may have none.
    const isAsAsked = here === undefined || jsonEqual(here, await keptValue(context, path, clash, "present"));
    const now = readMember(path, after.bytes, member);
    const isOpen = differs(path, now, await keptValue(context, path, clash, "local"));
    if (isAsAsked && isOpen && !isNew(member)) open.push(clash);
  }
  if (members.length + open.length === 0) return undefined;
  const keep = (version: string, bytes: Uint8Array) =>
    context.revisions.putBaseBytes(file, `${revId} ${version} values`, bytes);
  const presentBytesRef = await keep("present", after.bytes);
  const localBytesRef = members.length > 0 ? await keep("local", before.bytes) : "";
  return {
    id: conflictIdOf(before.hash, after.hash),
    values: [
      ...open.map((clash) => ({ ...clash, presentBytesRef })),
      ...members.map((member) => ({ member, localBytesRef, presentBytesRef })),
    ],
    seenHash: after.hash,
  };
}

/**
 * Whether a file has another value than the one that was given here. Of a note it may have none any more: whoever took that out
 * knew nothing of this one. Settings may have lost all that the value belonged to.
 */
export function differs(path: string, now: unknown, local: unknown): boolean {
  return !jsonEqual(now, local) && (now !== undefined || syncedFileKind(path) === "note");
}

/** One of both values. Undefined if the version that had it is lost. */
export async function keptValue(
  { revisions }: Pick<RemoteApplyContext, "revisions">,
  path: string,
  clash: ValueClash,
  version: "local" | "present",
): Promise<unknown> {
  const kept = await revisions.getBaseBytes(clash[`${version}BytesRef`]);
  return kept.kind === "known" && kept.bytes ? readMember(path, kept.bytes, clash.member) : undefined;
}
