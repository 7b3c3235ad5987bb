/*
 * Changes a note's type in a loop of reading, planning, asking and committing. A conflict, or a
 * note that changed while the question was open, starts the loop again with fresh frontmatter, up
 * to a fixed number of attempts. An answer about removals is used again as long as the same filled
 * properties are at stake. Around the loop, `apply` lets only one change run at a time and turns
 * errors of these steps into a failed result and an error in the state.
 */
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import { showConfirmDialog } from "../../kit/dialogs";
import { notePropertyField } from "../../note/properties/schema";
import type { NoteFrontmatter } from "../../note/text/records";
import type { NoteTypeRegistry } from "../../note/types/registry-contract";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { NoteTypeChangePlan } from "../../note/types/type-change-plan";
import { type PreparedTypeChange, planNoteTypeChange } from "../../note/types/type-change-planner";
import { frontmatterHash } from "./frontmatter-hash";
import { currentGenerations, declaredTypeOf, readRegistrySnapshot } from "./note-type-backfill";

export type RemovalPolicy = "keep" | "remove-empty" | "remove-all";

export interface TypeChangeResult {
  readonly status: string;
  readonly message?: string;
  readonly reason?: string;
}

export interface TypeChangeRequest {
  /** Names the change in the note's history. */
  readonly changeOrigin?: string;
  /** Values for properties that are empty or missing. */
  readonly initialValues?: Readonly<Record<string, string>>;
}

export interface TypeChangeState {
  readonly pending: boolean;
  readonly error: Error | null;
}

export interface NoteTypeChangeOptions {
  readonly noteId: string;
  readonly data: {
    commitNoteTypeChange(noteId: string, plan: unknown, options: unknown): Promise<TypeChangeResult>;
  };
  /**
   * Called for each attempt and once more after a question, so it has to give the note as it is
   * now. A remembered copy would make the retries pointless.
   */
  readonly getFrontmatter: () => Promise<NoteFrontmatter>;
  readonly registry?: NoteTypeRegistry;
  readonly onStateChange?: (state: TypeChangeState) => void;
  readonly onCommitted?: (event: { readonly plan: NoteTypeChangePlan }) => void;
  /** What becomes of filled properties that the new type doesn't know. Null calls the change off. */
  readonly chooseRemovals?: (plan: PreparedTypeChange) => Promise<unknown>;
}

export interface NoteTypeChangeController {
  apply(targetType: string, request?: TypeChangeRequest): Promise<TypeChangeResult>;
  getState(): TypeChangeState;
  destroy(): void;
}

/** A note that is being written all the time may change between plan and commit. */
const MAX_ATTEMPTS = 4;

/** Changes the type of one note, and asks before filled properties go. */
export function createNoteTypeChangeController(options: NoteTypeChangeOptions): NoteTypeChangeController {
  const { noteId, data, getFrontmatter, registry = getNoteTypeRegistry(), chooseRemovals = askForRemovals } = options;
  let state: TypeChangeState = { pending: false, error: null };
  // Silences the callbacks and ends a change that was waiting for an answer. A commit that is
  // already under way isn't stopped, and `getState` still follows it.
  let isDestroyed = false;

  function setState(next: TypeChangeState): void {
    state = next;
    if (!isDestroyed) options.onStateChange?.(next);
  }

  async function change(
    targetType: string,
    { changeOrigin, initialValues }: TypeChangeRequest,
  ): Promise<TypeChangeResult & { readonly plan?: PreparedTypeChange }> {
    await registry.ensureLoaded();
    let policy: RemovalPolicy | null = null;
    let asked: PreparedTypeChange["valuedRemovals"] = [];
    // Starts as a conflict so that the loop is entered. It also stands as the result when each
    // attempt ended because the note had changed during the question.
    let result: TypeChangeResult = { status: "conflict" };
    for (let attempt = 0; attempt < MAX_ATTEMPTS && result.status === "conflict"; attempt += 1) {
      // Frontmatter and registry are read again in each attempt; a plan from old ones would only
      // conflict once more.
      const frontmatter = await getFrontmatter();
      const { snapshot, registryGeneration, propertyDefinitionRevision } = readRegistrySnapshot(registry);
      const plan = planNoteTypeChange(declaredTypeOf(frontmatter), targetType, frontmatter, {
        snapshot,
        registryGeneration,
        propertyDefinitionRevision,
        noteRevision: frontmatterHash(frontmatter),
      });
      // Also ends a retry when the note has got the target type from elsewhere in the meantime.
      if (plan.oldType === plan.newType) return { status: "cancelled" };
      // The answer holds for what was asked about. Other values need another answer.
      if (policy === null || !jsonEqual(asked, plan.valuedRemovals)) {
        // Remembered to compare with the next plan. If a retry finds the same filled properties
        // with the same values, nobody is asked twice.
        asked = plan.valuedRemovals;
        // Without filled properties to lose, there is no question, and the empty ones that the new
        // type doesn't know may go.
        policy = asked.length === 0 ? "remove-empty" : normalizeRemovalPolicy(await chooseRemovals(plan));
        if (policy === null || isDestroyed) return { status: "cancelled" };
        // Meanwhile the note may have been saved.
        if (asked.length > 0 && frontmatterHash(await getFrontmatter()) !== plan.evidence.noteRevision) continue;
      }
      result = await data.commitNoteTypeChange(noteId, plan, {
        removalPolicy: policy,
        // The counterpart of the hash put into the plan above: the same function, applied to the
        // frontmatter found at commit time.
        noteRevision: (_meta: unknown, current: NoteFrontmatter) => frontmatterHash(current),
        currentDefinitionGenerations: () => currentGenerations(registry),
        changeOrigin: changeOrigin ?? "note-type-panel",
        ...(initialValues && { initialValues }),
      });
      // Only a committed result carries its plan, and by that `apply` knows that there is
      // something to announce.
      if (result.status === "committed") return { ...result, plan };
    }
    return result;
  }

  return {
    async apply(targetType, request = {}) {
      // Returns before the state is touched, so the change under way keeps its pending mark.
      if (state.pending) return { status: "busy", message: "The type is being changed already." };
      setState({ pending: true, error: null });
      try {
        // The plan is taken off here: it goes to `onCommitted`, and the caller gets the bare
        // result.
        const { plan, ...result } = await change(targetType, request);
        // Calling a change off is no error, so the state stays free of one, just as after a
        // commit.
        const isSettled = result.status === "committed" || result.status === "cancelled";
        setState({ pending: false, error: isSettled ? null : typeChangeError(result) });
        if (plan && !isDestroyed) options.onCommitted?.({ plan });
        // A result without a message gets one made from its status, such as "Type change
        // conflict."; a message of its own wins.
        return isSettled ? result : { message: typeChangeError(result).message, ...result };
      } catch (error) {
        const failure = error instanceof Error ? error : new Error(String(error));
        setState({ pending: false, error: failure });
        return { status: "failed", message: failure.message };
      }
    },
    getState: () => state,
    destroy() {
      isDestroyed = true;
    },
  };
}

/** The policy that an answer stands for; null when the person changed their mind. */
export function normalizeRemovalPolicy(answer: unknown): RemovalPolicy | null {
  // A plain yes removes empty properties only. Filled ones go only when "remove-all" is said
  // outright.
  if (answer === true || answer === "remove") return "remove-empty";
  if (answer === "keep" || answer === "remove-empty" || answer === "remove-all") return answer;
  // Null, false and unknown texts end here too, so an answer that isn't understood calls the
  // change off rather than removing something.
  if (!isPlainObject(answer) || answer["cancelled"] === true || answer["cancel"] === true) return null;
  // An object is opened until a plain answer appears: `{ choice: "keep" }` gives "keep", and one
  // without any of the three keys gives null.
  return normalizeRemovalPolicy(answer["policy"] ?? answer["removalPolicy"] ?? answer["choice"]);
}

async function askForRemovals(plan: PreparedTypeChange): Promise<unknown> {
  const { newResolution, newType, oldType: noteType, valuedRemovals, evidence } = plan;
  const frontmatter = evidence.frontmatter as NoteFrontmatter;
  // Looked up under the old type, since these are the properties the new one doesn't know. Without
  // a label, the key itself is shown.
  const labelOf = (key: string) =>
    notePropertyField(key, { noteType, frontmatter, customValues: frontmatter })?.label || key;
  const names = valuedRemovals.map(({ key }) => `“${labelOf(key)}”`).join(", ");
  const answer = await showConfirmDialog({
    heading: `Change type to ${newResolution.label || newType}?`,
    message: `This type doesn't have ${valuedRemovals.length === 1 ? "the property" : "the properties"} ${names}.`,
    confirmText: "Keep them",
    cancelText: "Cancel",
    extraChoices: [{ text: "Remove them", value: "remove-all" as const }],
  });
  // The confirm button says "Keep them", so true has to be translated here;
  // `normalizeRemovalPolicy` would read it as "remove-empty".
  return answer === true ? "keep" : answer;
}

/**
 * The code is made from the reason, or from the status when there is none: a bare conflict gives
 * "note-type-panel.conflict".
 */
function typeChangeError({ status, message, reason }: TypeChangeResult): Error & { readonly code: string } {
  return Object.assign(new Error(message ?? `Type change ${status}.`), { code: `note-type-panel.${reason ?? status}` });
}
