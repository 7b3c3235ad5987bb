/*
 * Builds the run-time checks for what plug-ins and services hand each other, and derives the
 * static types from the same shapes through ShapeOf, so that a changed member changes both. Small
 * shapes such as cursor, time and json are combined into records, and those into pages, requests
 * and events. The constants are evaluated in order when the module loads, so a shape must stand
 * above those that use it.
 */
import { PLUGIN_PERMISSIONS } from "./constants";
import { PLUGIN_LIMITS } from "./limits";
import {
  abortSignal,
  anyText,
  bytes,
  dictionary,
  either,
  flag,
  json,
  list,
  matching,
  nullable,
  oneOf,
  optional,
  record,
  type ShapeOf,
  text,
  where,
  whole,
} from "./shapes";
import { isBoundedErrorRecord, isLocalId, isSettingKey, isSha256Revision, isTimeText } from "./text-rules";

// What passes between a plug-in and the services that it calls. Services check their input further and say what is
// wrong with it; these shapes keep out what they could not even read.

const limits = PLUGIN_LIMITS;
const errorRecord = { accepts: isBoundedErrorRecord };
/**
 * A page gives its cursor in this shape and the page options take it wrapped in optional, so a
 * caller can hand back what it got, null included.
 */
const cursor = nullable(anyText);
const time = matching(isTimeText);

export const identity = text(limits.identityCharacters);
export const localId = matching(isLocalId);
export const settingKey = matching(isSettingKey);
export const vaultPath = text(limits.pathBytes);

/**
 * Number.isFinite converts nothing: "5", NaN and Infinity are all refused. The type guard is what
 * lets ShapeOf see a number here.
 */
const finiteNumber = { accepts: (value: unknown): value is number => Number.isFinite(value) };
/**
 * The combinator takes two shapes, so three choices need nesting. Null isn't among them, though
 * json values elsewhere may stand for a removal.
 */
export const propertyScalar = either(anyText, either(finiteNumber, flag));

/**
 * Kept as bare members rather than a record so that they can be spread into both shapes below; a
 * member added here appears in each.
 */
const noteMembers = {
  id: anyText,
  title: anyText,
  path: anyText,
  values: dictionary(json),
  propertiesRevision: anyText,
  updatedAt: anyText,
};
export const noteProperties = record(noteMembers);
export type PluginNotePropertiesDto = ShapeOf<typeof noteProperties>;

/**
 * Body and properties have separate revisions. An edit of the text names the first as
 * expectedBodyRevision, a change of properties the second as expectedPropertiesRevision.
 */
export const note = record({ ...noteMembers, body: anyText, bodyRevision: anyText });
export type PluginNoteDto = ShapeOf<typeof note>;

export const noteInput = record({
  title: anyText,
  subdir: optional(anyText),
  body: optional(anyText),
  properties: optional(dictionary(json)),
});

/** A value of null removes a property. */
const propertyChanges = dictionary(json);
/**
 * The expected revision may be left out for a single note, while every item of a batch must carry
 * one.
 */
export const propertyMutation = record({ changes: propertyChanges, expectedPropertiesRevision: optional(identity) });
export const propertyBatch = list(
  record({ id: identity, expectedPropertiesRevision: identity, changes: propertyChanges }),
  limits.propertyBatchItems,
);
export const propertyBatchOptions = record({
  operation: text(limits.mutationOperationCharacters),
  signal: abortSignal,
});
/**
 * Status and error aren't tied together: "failed" without an error passes, so a reader must go by
 * the status and treat the error as an extra.
 */
export const propertyMutationResult = record({
  id: anyText,
  status: oneOf("updated", "unchanged", "stale", "denied", "failed"),
  propertiesRevision: optional(anyText),
  error: optional(errorRecord),
});
export type PluginPropertyMutationResult = ShapeOf<typeof propertyMutationResult>;

/**
 * The record is checked together with the order of its ends. From 4 to 4 passes as an empty range,
 * from 4 to 2 is refused.
 */
const textEdit = where(
  record({ from: whole(), to: whole(), insert: text(limits.noteBodyBytes) }),
  ({ from, to }) => from <= to,
);
/**
 * Each edit is judged alone. Whether two of them overlap, or reach past the end of the body, isn't
 * decided by this shape.
 */
export const textMutation = record({
  expectedBodyRevision: text(256),
  edits: list(textEdit, limits.textEditItems),
});
export const textEditResult = record({
  id: anyText,
  status: oneOf("updated", "unchanged", "stale"),
  bodyRevision: optional(anyText),
});
export type PluginTextEditResult = ShapeOf<typeof textEditResult>;

/**
 * A limit of 0 is refused; leaving it out is how a caller states no preference.
 */
export const pageOptions = record({ limit: optional(whole(1)), cursor: optional(cursor) });
export const backlinkPage = record({
  rows: list(
    record({
      sourceId: anyText,
      sourceTitle: anyText,
      sourcePath: anyText,
      blockId: nullable(anyText),
      snippet: anyText,
    }),
  ),
  cursor,
});
export type PluginBacklinkPage = ShapeOf<typeof backlinkPage>;

export const propertyLookup = record({
  property: anyText,
  values: list(propertyScalar, limits.propertyLookupValues),
  limit: optional(whole(1)),
  cursor: optional(cursor),
  signal: abortSignal,
});
/**
 * Matches are grouped by the value looked up, since several notes can hold the same one. Values
 * may also be listed apart in missingValues.
 */
export const propertyLookupPage = record({
  rows: list(record({ value: propertyScalar, matches: list(noteProperties) })),
  missingValues: list(propertyScalar),
  cursor,
});
export type PluginPropertyValueLookupRequest = ShapeOf<typeof propertyLookup>;
export type PluginPropertyValueLookupPage = ShapeOf<typeof propertyLookupPage>;

/**
 * Members shared by a single search and an observed one, spread into both so that their filters
 * stay alike.
 */
const included = { includeBare: optional(flag), includeAssets: optional(flag), signal: abortSignal };
export const searchPageOptions = record({ limit: optional(whole(1)), cursor: optional(cursor), ...included });
export const searchObservation = record({
  query: anyText,
  pageSize: optional(whole(1)),
  visible: optional(flag),
  ...included,
});
/**
 * A row's id and propertiesRevision can be null whatever its kind, so a reader must test them
 * before using a row as a note. A diagnostic's start and end can be null too, each on its own.
 */
export const searchPage = record({
  rows: list(
    record({
      kind: oneOf("note", "bare-file", "asset"),
      id: nullable(anyText),
      title: anyText,
      path: anyText,
      properties: dictionary(json),
      propertiesRevision: nullable(anyText),
    }),
  ),
  total: whole(),
  cursor,
  diagnostics: list(
    record({
      code: anyText,
      message: text(limits.boundedErrorMessageCharacters),
      severity: oneOf("error", "warning"),
      start: nullable(whole()),
      end: nullable(whole()),
    }),
  ),
  dateContext: record({ now: anyText, weekStart: oneOf("sunday", "monday"), timeZone: anyText }),
});
export type PluginSearchPageDto = ShapeOf<typeof searchPage>;
export type PluginSearchObservation = ShapeOf<typeof searchObservation>;

export const asset = record({ path: anyText, mediaType: anyText, sizeBytes: whole(), updatedAt: anyText });
export type PluginAssetDto = ShapeOf<typeof asset>;
export const assetPageOptions = record({
  limit: optional(whole(1)),
  cursor: optional(cursor),
  extensions: optional(list(anyText)),
  signal: abortSignal,
});
export const assetPage = record({ assets: list(asset), total: whole(), cursor });
export type PluginAssetPageDto = ShapeOf<typeof assetPage>;
/**
 * The bound is required, so a caller must say how much it is ready to receive. Zero is accepted,
 * and so is the limit itself.
 */
export const assetReadOptions = record({ maxBytes: whole(0, limits.assetReadMaxBytes), signal: abortSignal });

export const navigationOptions = record({ newPane: optional(flag) });
export const theme = record({ mode: oneOf("light", "dark"), contrast: oneOf("normal", "high") });
export type PluginThemeState = ShapeOf<typeof theme>;

export const secretStorageState = record({
  mode: oneOf("synced-encrypted", "device-local", "unavailable"),
  available: flag,
  online: flag,
  migrationPending: flag,
  syncEnabled: flag,
});
export type PluginSecretStorageState = ShapeOf<typeof secretStorageState>;

const headerText = text(limits.networkHeaderBytes);
/**
 * Four forms told apart by type, nested in pairs because either takes two. Each has its own
 * required members: "basic" without usernameSetting fits none of them, and "none" needs nothing
 * more.
 */
const credential = either(
  either(record({ type: oneOf("none") }), record({ type: oneOf("bearer"), secret: identity })),
  either(
    record({ type: oneOf("basic"), usernameSetting: identity, secret: identity }),
    record({ type: oneOf("header"), name: headerText, secret: identity }),
  ),
);
/**
 * A query value is one text or a list of texts, which leaves room for a name that occurs more than
 * once. The timeout is bounded at both ends, so a very short one is refused just as a very long
 * one is.
 */
export const networkRequest = record({
  connection: text(limits.localIdCharacters),
  path: text(limits.pathBytes),
  method: oneOf("GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"),
  responseType: oneOf("json", "text", "bytes"),
  query: optional(dictionary(either(anyText, list(text(limits.pathBytes))))),
  headers: optional(dictionary(headerText)),
  body: optional(either(bytes, json)),
  timeoutMs: optional(whole(limits.networkTimeoutMinMilliseconds, limits.networkTimeoutMaxMilliseconds)),
  credential: optional(credential),
  signal: abortSignal,
});
export type PluginNetworkRequestDto = ShapeOf<typeof networkRequest>;
/**
 * The whole range of HTTP status codes is a valid response: 404 passes like 200, so a plug-in must
 * look at the status itself. 600 is refused.
 */
export const networkResponse = record({
  status: whole(100, 599),
  headers: dictionary(anyText),
  body: either(bytes, json),
});
export type PluginNetworkResponseDto = ShapeOf<typeof networkResponse>;

/** Why a job runs. All but the last are the host's own doing. */
export const JOB_REASONS = Object.freeze(["startup", "interval", "vault-change", "asset-change", "manual"] as const);
/**
 * Taken from the array, as is the shape below, so a reason added there is known to both the
 * compiler and the check.
 */
export type PluginJobReason = (typeof JOB_REASONS)[number];
const jobReason = oneOf(...JOB_REASONS);
/**
 * finishedAt is nullable because a record can describe a run that is still "running". The single
 * reason stands beside a list, as one run can answer several causes.
 */
export const jobRun = record({
  startedAt: time,
  finishedAt: nullable(time),
  reason: jobReason,
  reasons: list(jobReason),
  outcome: oneOf("running", "success", "failed", "timeout", "cancelled"),
  error: nullable(record({ code: anyText, message: anyText })),
});
export type PluginJobRunRecord = ShapeOf<typeof jobRun>;
/**
 * lastRun and lastSkippedAt can be null, so a job without any history still has a valid status.
 */
export const jobStatus = record({
  id: anyText,
  localId: anyText,
  title: anyText,
  sideEffecting: flag,
  running: flag,
  pending: flag,
  pendingReasons: list(jobReason),
  pausedReason: nullable(anyText),
  skippedWhileRunning: whole(),
  lastSkippedAt: nullable(time),
  lastRun: nullable(jobRun),
});
export type PluginJobStatus = ShapeOf<typeof jobStatus>;

/** What a job is told when it runs. */
export interface PluginJobRunContext {
  readonly jobId: string;
  readonly reason: PluginJobReason;
  readonly reasons: readonly PluginJobReason[];
  readonly signal: AbortSignal;
  /** One value that the job finds again on every device. */
  readonly checkpoint: {
    /**
     * The result can be null, so a run must cope with finding no checkpoint.
     */
    get(): Promise<ShapeOf<typeof json> | null>;
    set(value: ShapeOf<typeof json>): Promise<void>;
    delete(): Promise<void>;
  };
}

const title = text(limits.displayNameCharacters);
const longText = text(limits.serializedMessageBytes);
export const messageOptions = record({
  title,
  message: longText,
  tone: optional(anyText),
});
export const confirmOptions = record({
  title,
  message: optional(longText),
  confirmLabel: optional(longText),
  cancelLabel: optional(longText),
  destructive: optional(flag),
});
/**
 * maxLength ends at the same limit that bounds the texts here. It isn't compared with
 * defaultValue: a default of ten characters beside a maxLength of 5 passes.
 */
export const promptOptions = record({
  title,
  message: optional(longText),
  defaultValue: optional(longText),
  placeholder: optional(longText),
  confirmLabel: optional(longText),
  cancelLabel: optional(longText),
  maxLength: optional(whole(0, limits.serializedMessageBytes)),
});
/**
 * Bare members again, for spreading. Here the title may be omitted, unlike in the dialogs above.
 */
const pickerMembers = { title: optional(title), query: optional(longText) };
export const pickerOptions = record(pickerMembers);
export const assetPickerOptions = record({
  ...pickerMembers,
  extensions: optional(list(text(32), limits.assetPageMaxItems)),
});

/** What a page is told of itself. */
export const sessionContext = record({
  version: anyText,
  negotiatedVersion: anyText,
  runtime: oneOf("sandboxed-page", "live-sandboxed"),
  role: record({ kind: oneOf("controller", "view") }),
  plugin: record({
    id: anyText,
    name: anyText,
    version: anyText,
    digest: nullable(matching(isSha256Revision)),
    permissions: list(oneOf(...PLUGIN_PERMISSIONS)),
  }),
  workspaceContext: record({ kind: oneOf("personal"), scopeId: anyText }),
  features: dictionary(flag),
});
/**
 * The digest can be null. One permission outside PLUGIN_PERMISSIONS makes the whole context
 * invalid, so host and guest must agree on that list.
 */
export type SandboxSessionContext = ShapeOf<typeof sessionContext>;

export const lifecycleState = record({ aborted: flag });
export const lifecycleEvent = record({ type: oneOf("activate", "deactivate") });

/** What the host tells the guest that registered a command or a job: to run it, and to stop. */
const invocationId = anyText;
/**
 * Shared by commands and jobs. It carries only the invocationId, which must therefore be the one
 * given in the "invoke" that is to stop.
 */
const cancellation = record({ type: oneOf("cancel"), invocationId });
/**
 * Input must be present even when there is none to give: null says so, whereas optional would let
 * it be left out.
 */
export const commandInvocation = either(
  record({ type: oneOf("invoke"), invocationId, input: nullable(json) }),
  cancellation,
);
/**
 * Unlike a command's, this invocation names its job and gives both the single reason and the list,
 * the same pair that PluginJobRunContext holds.
 */
export const jobInvocation = either(
  record({ type: oneOf("invoke"), invocationId, jobId: anyText, reason: jobReason, reasons: list(jobReason) }),
  cancellation,
);
