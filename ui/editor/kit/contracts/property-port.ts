import type { PropertyFieldSpec } from "../../../note/properties/field-spec";
import type { FrontmatterValue } from "../../../note/text/records";

export type PropertyAuthority = "writable" | "read-only" | "revoked";

export interface PropertySnapshot {
  readonly revision: number | string;
  readonly values: Readonly<Record<string, FrontmatterValue>>;
}

export interface PropertyPortEvent {
  readonly kind: "value" | "schema" | "authority";
  /** Given when exactly one property changed. */
  readonly key?: string;
  /** A calculated value changed. */
  readonly derived?: true;
  readonly snapshot: PropertySnapshot;
}

export type PropertyWriteResult =
  | {
      readonly status: "written";
      readonly revision: PropertySnapshot["revision"];
      /** "Done" completed one occurrence of a repeating task, which goes on with another status. */
      readonly occurrence?: true;
    }
  | { readonly status: "conflict"; readonly current: unknown }
  | { readonly status: "rejected"; readonly error: Error };

export interface PropertyWriteOptions {
  /** "inline" when left out. */
  readonly source?: string;
  /** What the control showed when editing began; a different value by now is a conflict. */
  readonly expected?: { readonly revision: PropertySnapshot["revision"]; readonly value: FrontmatterValue | undefined };
}

export interface PropertySubscribeOptions {
  readonly emitCurrent?: boolean;
}

type Subscribe = (listener: (event: PropertyPortEvent) => void, options?: PropertySubscribeOptions) => () => void;

/** The live properties of one open note, for the controls that show and edit them in editors and embeds. */
export interface PropertyPort {
  resolve(key: string): PropertyFieldSpec | null;
  snapshot(): PropertySnapshot;
  get(key: string): FrontmatterValue | undefined;
  has(key: string): boolean;
  pending(key: string): boolean;
  authority(): PropertyAuthority;
  schemaRevision(): number;
  readonly subscribe: Subscribe;
  readonly subscribeProperties: Subscribe;
  readonly subscribeAuthority: Subscribe;
  readonly subscribeSchema: Subscribe;
  /** Without a value, the property leaves the note. */
  write(key: string, value: FrontmatterValue | undefined, options?: PropertyWriteOptions): Promise<PropertyWriteResult>;
  release(): void;
}

/** What property controls inside an editor ask of the page around it. */
export interface PropertyControlContext {
  readonly onEditRepeat?: (...details: readonly unknown[]) => unknown;
  readonly onEditHabitSchedule?: (...details: readonly unknown[]) => unknown;
  readonly onUploadImage?: (file: File) => Promise<string | null>;
}
