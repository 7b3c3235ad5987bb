/*
 * Carries out the assistant's requests to plan, read, preview, create, update, restore and
 * diagnose live plug-ins. A change takes two steps: preparing compares the expected revision with
 * the stored one, checks the candidate and runs it in a preview, and the commit it returns then
 * writes to the store and activates the result. The create, update and restore methods differ only
 * in the write they describe and share the rest of that path. The service keeps nothing between
 * calls but its ports; whether a prepared change has been used is remembered by that change
 * itself. Expected outcomes such as a stale revision come back as statuses, while bad input and
 * failed candidates throw.
 */
import type { ToolInput } from "../../../ui/ai/assistant/contracts";
import type {
  DisposablePreview,
  LiveCallOptions,
  LivePluginHost,
  LivePluginStore,
  LiveStatusRecord,
  PluginDevelopment,
  PreparedLiveChange,
} from "../../../ui/ai/assistant/plugin-development";
import type { LivePluginBundle } from "../../../ui/records/plugin-api/live-bundle";
import {
  type LivePluginContent,
  parseLivePluginContentV1,
  parseLivePluginPatch,
} from "../../../ui/records/plugin-api/live-content";
import { isCanonicalPluginId, isSha256Revision } from "../../../ui/records/plugin-api/text-rules";
import type { LivePluginAuthor, LivePluginChange } from "../../../ui/vault/data-layer/operations/live-plugins";
import { checkLiveCustomizationSource, checkSecretDeclarations, secretNamesOf } from "./checks";
import { assertMembers, LiveCustomizationError, refusal } from "./input";
import { planLiveCustomization } from "./plan";
import {
  boundDiagnostics,
  buildLiveCustomizationReview,
  describeLiveRevision,
  type LiveCustomizationReview,
  type LiveOperation,
  MAX_DIAGNOSTICS,
} from "./review";

/** What the person sees of a change, beside its review. */
export interface LiveChangePlan {
  /**
   * What the store held when the change was prepared; null for a creation.
   */
  readonly current: LivePluginBundle | null;
  readonly content: LivePluginContent;
  /**
   * Still running when the plan is handed over. Either commit or cancel has to be called to end
   * it.
   */
  readonly preview: DisposablePreview;
}

export interface LiveCustomizationPorts {
  /** Throws when another vault is open by now, or one that isn't the person's own. */
  assertActive(): void;
  readonly store: LivePluginStore;
  readonly host: LivePluginHost;
}

/**
 * Describes one change for the shared path: content says what to try out, run does the writing.
 * Keeping them apart lets the candidate be tried long before anything is stored.
 */
interface LiveWrite {
  readonly operation: LiveOperation;
  readonly pluginId: string;
  /** The revision that the model has read; null for a new plug-in. */
  readonly expectedRevision: string | null;
  /** Of what is there now. */
  content(current: LivePluginBundle | null): LivePluginContent;
  /**
   * Called from the private commit alone, after approval. The closure holds the checked input, so
   * what is written can't be swapped in between.
   */
  run(author: LivePluginAuthor): Promise<LivePluginChange>;
}

const SHOWN_REVISIONS = 20;
/**
 * The content members that preview, create and update accept beside their own; any other member is
 * left to assertMembers to judge.
 */
const CONTENT_FIELDS = ["manifest", "javascript", "css", "settings_schema"] as const;

/**
 * The one way by which the assistant reads and changes live plug-ins. Nothing is written before the person has seen what
 * it does, running, and nothing else than that.
 */
export class LiveCustomizationService implements PluginDevelopment {
  constructor(private readonly ports: LiveCustomizationPorts) {}

  async plan(input: ToolInput): Promise<ToolInput> {
    this.ports.assertActive();
    return planLiveCustomization(input);
  }

  async get(input: ToolInput): Promise<ToolInput> {
    this.ports.assertActive();
    assertMembers(input, "get_live_plugin input", ["plugin_id", "revision", "include_source"]);
    const { store } = this.ports;
    const pluginId = readPluginId(input);
    const { revision, include_source: includeSource = false } = input;
    if (revision !== undefined && !isSha256Revision(revision)) throw refusal("revision must be a SHA-256 revision.");
    if (typeof includeSource !== "boolean") throw refusal("include_source must be a boolean.");
    // Without a revision the current one is read, otherwise exactly the one asked for.
    const bundle = await (revision === undefined
      ? store.readLivePlugin(pluginId)
      : store.readLivePluginRevision(pluginId, revision));
    // Something missing is an answer for the model, not an error.
    return bundle ? describeLiveRevision(bundle, { includeSource }) : { status: "not-found" };
  }

  /** Runs what the model has written so far, for the model alone. */
  async preview(input: ToolInput, { signal }: LiveCallOptions): Promise<ToolInput> {
    // Taken off the ports object, assertActive is called without a receiver, so an implementation
    // of it must not rely on "this".
    const { assertActive, store } = this.ports;
    assertActive();
    assertMembers(input, "preview_live_plugin input", ["plugin_id", "base_revision", ...CONTENT_FIELDS]);
    const content = readContent(input);
    // Read only to give the review something to compare with. No revision is checked, as a preview
    // writes nothing.
    const current = await store.readLivePlugin(content.manifest.id);
    const { review, preview } = await this.tryOut("preview", current, content, signal);
    // The review has already taken over the messages of the run, so the preview can end before the
    // answer is returned.
    preview.dispose();
    return Object.freeze({ status: "preview-ready", review, approvalGranted: false });
  }

  prepareCreate(input: ToolInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord> {
    assertMembers(input, "create_live_plugin input", ["plugin_id", ...CONTENT_FIELDS]);
    const content = readContent(input);
    const { id } = content.manifest;
    // The content can ignore what is there, because the shared path refuses a creation as soon as
    // a plug-in with this ID exists.
    return this.prepare(
      {
        ...{ operation: "create", pluginId: id, expectedRevision: null },
        content: () => content,
        run: (author) => this.ports.store.createLivePlugin({ pluginId: id, content }, author),
      },
      options,
    );
  }

  async prepareUpdate(input: ToolInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord> {
    assertMembers(input, "update_live_plugin input", ["plugin_id", "expected_revision", ...CONTENT_FIELDS]);
    const pluginId = readPluginId(input);
    const expectedRevision = readExpectedRevision(input);
    const { manifest, javascript, css, settings_schema: schema } = input;
    // Copies only the members that were given, so that "left out" stays distinct from "set". The
    // text "null" stands for removing the settings schema and becomes a real null.
    const patch = parseLivePluginPatch({
      ...(manifest !== undefined && { manifest }),
      ...(javascript !== undefined && { javascript }),
      ...(css !== undefined && { css }),
      ...(schema !== undefined && { settingsSchema: schema === "null" ? null : schema }),
    });
    // Builds the full plug-in that the update would lead to, for checking and trying out; the
    // store is given the patch instead. The assertions on current hold because the shared path
    // returns "not-found" before it asks for content.
    const merge = (current: LivePluginBundle | null) => {
      // Undefined keeps the stored schema and null drops it. A plain ?? would treat both alike and
      // make removal impossible.
      const settingsSchema = patch.settingsSchema === undefined ? current!.settingsSchema : patch.settingsSchema;
      return parseLivePluginContentV1(pluginId, {
        manifest: patch.manifest ?? current!.manifest,
        javascript: patch.javascript ?? current!.javascript,
        css: patch.css ?? current!.css,
        ...(settingsSchema && { settingsSchema }),
      });
    };
    return this.prepare(
      {
        ...{ operation: "update", pluginId, expectedRevision, content: merge },
        run: (author) => this.ports.store.updateLivePlugin({ pluginId, expectedRevision, patch }, author),
      },
      options,
    );
  }

  async prepareRestore(input: ToolInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord> {
    // The shared path checks this too, but the store is read here before that path is entered.
    this.ports.assertActive();
    assertMembers(input, "restore_plugin_revision input", ["plugin_id", "expected_revision", "revision"]);
    const pluginId = readPluginId(input);
    const expectedRevision = readExpectedRevision(input);
    const { revision } = input;
    if (!isSha256Revision(revision)) throw refusal("revision must be a SHA-256 revision.");
    // The old revision is needed in full for the preview, whereas the write below names it by its
    // revision alone.
    const stored = await this.ports.store.readLivePluginRevision(pluginId, revision);
    if (!stored) return { status: "not-found", skipConfirmation: true };
    return this.prepare(
      {
        ...{ operation: "restore", pluginId, expectedRevision, content: () => stored },
        run: (author) => this.ports.store.restoreLivePlugin({ pluginId, expectedRevision, revision }, author),
      },
      options,
    );
  }

  /**
   * The common path of every change. It ends in a status when the change doesn't fit what is
   * stored, in an error when the candidate fails, or in a prepared change whose preview is
   * running.
   */
  private async prepare(write: LiveWrite, { signal }: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord> {
    const { assertActive, store } = this.ports;
    assertActive();
    const { operation, pluginId, expectedRevision } = write;
    const current = await store.readLivePlugin(pluginId);
    // These answers open no preview and change nothing, so they tell the caller to skip the
    // confirmation.
    const refuse = (status: LiveStatusRecord["status"], more: object = {}): LiveStatusRecord => {
      return { status, ...more, skipConfirmation: true };
    };
    const actualRevision = current?.revision;
    if (operation === "create" && current) return refuse("already-exists", { actualRevision });
    if (operation !== "create" && !current) return refuse("not-found");
    // Reached with a plug-in only by update and restore. If the model read revision A and B is
    // stored by now, it gets "stale" with A as expected, B as actual and any competing branches,
    // so it can read again.
    if (current && current.revision !== expectedRevision) {
      const branches = (await this.listBranches(current)).map(({ observedAt: _, ...branch }) => branch);
      return refuse("stale", { expectedRevision, actualRevision, branches });
    }

    // Asked for after the checks above, since merging an update needs a current plug-in, and the
    // right one.
    const content = write.content(current);
    const { review, preview } = await this.tryOut(operation, current, content, signal);
    const plan: LiveChangePlan = { current, content, preview };
    // Shared by commit and cancel, so a prepared change can be committed once at most, and not
    // after it was cancelled.
    let isUsed = false;
    return Object.freeze<PreparedLiveChange>({
      ...{ status: "ready", review, plan },
      commit: async () => {
        if (isUsed) {
          const message = "This live customization preview is no longer current.";
          throw new LiveCustomizationError("live.preview-stale", message);
        }
        // Set before the first await, so a second call can't slip in while the first is writing.
        // It also stays set when the write fails; another attempt has to be prepared anew.
        isUsed = true;
        // It makes room for the plug-in itself.
        preview.dispose();
        // Approval may take a while, and another vault may have been opened since the change was
        // prepared.
        assertActive();
        // This is the private method of the service, not the function being defined; the arrow
        // function keeps "this" pointing there.
        return this.commit(write);
      },
      cancel() {
        isUsed = true;
        preview.dispose();
      },
    });
  }

  /** The versions of two devices, while nobody has chosen one. */
  private async listBranches(current: LivePluginBundle | null) {
    // Failing to read the other version counts as having none, so neither a stale answer nor a
    // diagnostics report breaks on it.
    const other = current && (await this.ports.host.readOther(current.pluginId).catch(() => null));
    if (!other) return [];
    const branch = ({ revision, parentRevision, provenance }: LivePluginBundle, kind: "local" | "conflict") => {
      return { headRevision: revision, parentRevision, kind, observedAt: provenance.authoredAt };
    };
    // The local version comes first, and the list has either no entries or both.
    return [branch(current, "local"), branch(other, "conflict")];
  }

  /** Runs a tool that nobody has approved. Whoever asks for it ends it. */
  private async tryOut(
    operation: LiveCustomizationReview["operation"],
    current: LivePluginBundle | null,
    content: LivePluginContent,
    signal: AbortSignal | undefined,
  ): Promise<{ readonly review: LiveCustomizationReview; readonly preview: DisposablePreview }> {
    // Both checks come before the host is involved, so refused source is neither validated there
    // nor run.
    checkLiveCustomizationSource(content.javascript, content.css, secretNamesOf(content.manifest));
    checkSecretDeclarations(content.manifest);
    // The second argument is true when no plug-in with this ID is stored yet.
    const findings = await this.ports.host.check(content, current === null);
    // A single finding is enough to stop before the preview. The error carries the findings, cut
    // and redacted.
    if (findings.length > 0) {
      const message = "The live customization candidate did not pass validation.";
      throw new LiveCustomizationError("live.candidate-invalid", message, boundDiagnostics(findings, "validation"));
    }
    const preview = await this.openPreview(content, signal ?? null);
    // Takes the messages present once the preview has opened; whatever the plug-in says later is
    // not in the review.
    const said = preview.messages.map((message) => ({ stage: "preview", code: "live.message", message }));
    return { preview, review: buildLiveCustomizationReview(operation, current, content, said) };
  }

  private async openPreview(content: LivePluginContent, signal: AbortSignal | null): Promise<DisposablePreview> {
    try {
      // The await is needed: returning the bare promise would let a rejection pass by the catch
      // below.
      return await this.ports.host.preview(content, signal);
    } catch (error) {
      // The error's own code survives in the diagnostic, while the thrown error has the same code
      // for every failed preview.
      const { code = "live.preview-failed", message } = error as Error & { readonly code?: string };
      const finding = { stage: "preview", code, message };
      throw new LiveCustomizationError(
        "live.preview-failed",
        "The disposable live customization preview failed.",
        boundDiagnostics([finding], "preview"),
      );
    }
  }

  private async commit({ operation, run }: LiveWrite): Promise<ToolInput> {
    // Recorded with the author of the revision, so its origin can be told from the stored data.
    const toolId = { create: "create-live-plugin", update: "update-live-plugin", restore: "restore-plugin-revision" };
    const written = await run({ authorKind: "assistant", actorId: "assistant", toolId: toolId[operation] });
    // A result without a bundle wrote no revision to activate, so its members are passed on as
    // they are.
    if (!("bundle" in written)) return { ...written };
    const { status, bundle, previousRevision } = written;
    // Activation follows the write. If it reports a problem, the new revision is still stored, and
    // the answer gives both the write's status and the activation's.
    const { status: activation, diagnostic } = await this.ports.host.activate(bundle);
    return Object.freeze({
      ...{ status, pluginId: bundle.pluginId, revision: bundle.revision, previousRevision, activation },
      ...(diagnostic && {
        activationDiagnostic: boundDiagnostics([{ stage: "activation", ...diagnostic }], "activation")[0],
      }),
      approvalGranted: false,
    });
  }

  async diagnostics(input: ToolInput): Promise<ToolInput> {
    const { assertActive, store, host } = this.ports;
    assertActive();
    assertMembers(input, "read_plugin_diagnostics input", ["plugin_id"]);
    const pluginId = readPluginId(input);
    // The three reads don't depend on each other and run together. A history that can't be listed
    // becomes an empty one, but a failure of the other two fails the request.
    const [current, revisions, found] = await Promise.all([
      store.readLivePlugin(pluginId),
      store.listLivePluginRevisions(pluginId).catch(() => []),
      host.diagnosticsOf(pluginId),
    ]);
    // Also answers for a plug-in that isn't there, with a null revision and no branches. Twenty
    // revisions or 16 diagnostics are complete; 21 or 17 set truncated. Unlike in a stale answer,
    // the branches keep their observedAt.
    return Object.freeze({
      ...{ status: current ? "ok" : "not-found", pluginId, activeRevision: current?.revision ?? null },
      revisions: revisions.slice(0, SHOWN_REVISIONS),
      branches: await this.listBranches(current),
      diagnostics: boundDiagnostics(found, "runtime"),
      truncated: revisions.length > SHOWN_REVISIONS || found.length > MAX_DIAGNOSTICS,
    });
  }
}

/**
 * A missing stylesheet counts as empty, while a missing manifest or script is left for the parser
 * to judge. An absent schema is left out entirely rather than passed as undefined.
 */
function readContent(input: ToolInput): LivePluginContent {
  const { plugin_id: pluginId, manifest, javascript, css = "", settings_schema: settingsSchema } = input;
  const given = { manifest, javascript, css, ...(settingsSchema !== undefined && { settingsSchema }) };
  return parseLivePluginContentV1(pluginId, given);
}

function readPluginId({ plugin_id: pluginId }: ToolInput): string {
  if (isCanonicalPluginId(pluginId)) return pluginId;
  throw refusal("plugin_id must be a canonical plugin ID.");
}

/**
 * Update and restore can't go ahead without naming the revision they build on; this is what makes
 * the stale check possible.
 */
function readExpectedRevision({ expected_revision: revision }: ToolInput): string {
  if (isSha256Revision(revision)) return revision;
  throw refusal("expected_revision is required and must be a SHA-256 revision.");
}
