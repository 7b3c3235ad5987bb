/*
 * Builds the object through which a sandboxed page calls the application over a message port. The
 * table of methods decides at run time which functions exist for a caller, and the types above
 * work out the same choice for the compiler. Plain calls become requests, and followed values
 * become subscriptions with a destroy. Commands and jobs run the other way: the application sends
 * invocations, the handler runs here, and its outcome goes back as a request.
 */
import type { CommandDeclaration, JobDeclaration, PluginStorageApi } from "@quimbel/plugin-api";
import type { SandboxRpcClient } from "../../../../ui/plugins/sandbox/protocol/rpc-client";
import type { Disposable, PluginMethods } from "../../../../ui/records/plugin-api/method-types";
import type {
  PluginJobRunContext,
  PluginSearchObservation,
  PluginSearchPageDto,
} from "../../../../ui/records/plugin-api/method-values";
import { methodOf, PLUGIN_METHODS, type PluginMethodName } from "../../../../ui/records/plugin-api/methods";
import type { JsonValue } from "../../../../ui/records/plugin-api/shapes";

/** What was registered or followed, until it is let go. */
export interface SandboxRegistration {
  destroy(): Promise<void>;
}

type Rows = typeof PLUGIN_METHODS;
/** What this module does for the plug-in, or puts in another form. */
type Internal =
  `lifecycle.${string}` | `${"commands" | "jobs"}.${"register" | "complete"}` | `jobs.checkpoint${string}`;
/**
 * Maps each method name to itself or to never, and then reads out the union of what is left.
 * Storage and search.observe are left out because Methods writes their types by hand.
 */
type OfferedTo<Caller> = {
  [Name in PluginMethodName]: Name extends Internal | `storage.${string}` | `components.${string}` | "search.observe"
    ? never
    : Caller extends Rows[Name]["callers"][number]
      ? Name
      : never;
}[PluginMethodName];
type SpaceOf<Name> = Name extends `${infer Space}.${string}` ? Space : never;
/** Over a port, everything answers later. */
type Distant<Method> = Method extends (...values: infer Values) => Disposable
  ? (...values: Values) => Promise<SandboxRegistration>
  : Method;
/**
 * Turns flat names into nested objects: "notes.read" would become a member read of notes.
 * Subscriptions change their return type on the way.
 */
type Methods<Caller> = {
  readonly [Space in SpaceOf<OfferedTo<Caller>>]: {
    readonly [Name in OfferedTo<Caller> as Name extends `${Space}.${infer Member}` ? Member : never]: Distant<
      PluginMethods[Name]
    >;
  };
} & {
  readonly storage: { readonly synced: PluginStorageApi; readonly local: PluginStorageApi };
  readonly search: {
    /** Hears the first page of what was found, and again whenever it changes. */
    observe(
      request: PluginSearchObservation,
      listener: (page: PluginSearchPageDto) => void,
    ): Promise<SandboxRegistration>;
  };
};

/** What draws one view reaches of the application, as far as the manifest asks for it. */
export type SandboxViewApiV1 = Methods<"page-view">;

/** What runs once for the whole plug-in reaches more: it takes commands and jobs. */
export type SandboxControllerApiV1 = Methods<"page-controller"> & {
  readonly commands: {
    register(declaration: CommandDeclaration, handler: CommandHandler): Promise<SandboxRegistration>;
  };
  readonly jobs: { register(declaration: JobDeclaration, run: JobHandler): Promise<SandboxRegistration> };
};

export type CommandHandler = (input: JsonValue | null, context: { readonly signal: AbortSignal }) => unknown;
export type JobHandler = (context: PluginJobRunContext) => unknown;

type Space = Record<string, unknown>;
type Params = Readonly<Record<string, unknown>>;
/**
 * Only the three functions used here, so that anything with these will do as a client.
 */
type Client = Pick<SandboxRpcClient, "request" | "subscribe" | "unsubscribe">;

/** Makes functions of the table of methods, which the application holds to as well. */
export function createSandboxApi(client: Client, caller: "page-controller" | "page-view"): SandboxControllerApiV1 {
  const api: Record<string, Space> = {};
  for (const name of Object.keys(PLUGIN_METHODS) as PluginMethodName[]) {
    const { callers, kind } = methodOf(name);
    // What the caller may not use is left out altogether, so a script finds undefined there.
    if (!callers.includes(caller)) continue;
    const [space = "", member = ""] = name.split(".");
    api[space] ??= {};
    api[space][member] = kind === "call" ? callOf(client, name) : subscriptionOf(client, name);
  }
  // Replaces the whole commands space, but in jobs only register, so other job methods from the
  // table stay. This needs the table to give the controller at least one of them.
  if (caller === "page-controller") {
    api["commands"] = { register: registrationOf(client, "commands", ({ input }) => [input ?? null]) };
    api["jobs"]!["register"] = registrationOf(client, "jobs", (event) => [jobContextOf(client, event)]);
  }
  // The table's storage functions take the area as their first argument. Here it is bound, so that
  // synced.get("a") asks for ("synced", "a").
  const { get, set, delete: remove } = api["storage"] as Record<string, (...values: unknown[]) => unknown>;
  const areaOf = (area: string) => ({
    get: (key: string) => get!(area, key),
    set: (key: string, value: unknown) => set!(area, key, value),
    delete: (key: string) => remove!(area, key),
  });
  // The freeze holds for the outer object only, not for the spaces in it.
  return Object.freeze({ ...api, storage: { synced: areaOf("synced"), local: areaOf("local") } }) as never;
}

/** Arguments travel by their names. A signal can't travel, and ends the request on this side. */
function paramsOf(name: PluginMethodName, values: readonly unknown[]): { params: Params; signal?: AbortSignal } {
  const found: { signal?: AbortSignal } = {};
  const params: Record<string, unknown> = {};
  // The table's order of parameters gives each argument its name. An undefined one is left out
  // without shifting those after it.
  for (const [index, [member]] of methodOf(name).params.entries()) {
    const value = values[index];
    if (value === undefined) continue;
    // Spreading copies the argument, so the caller's object keeps its signal. { limit: 5, signal }
    // is sent as { limit: 5 }, and an argument without a signal is sent as it came.
    const { signal, ...others } = { ...(value as { readonly signal?: unknown }) };
    if (signal instanceof AbortSignal) found.signal = signal;
    params[member] = signal instanceof AbortSignal ? others : value;
  }
  return { params, ...found };
}

function callOf(client: Client, name: PluginMethodName) {
  return (...values: unknown[]) => {
    const { params, ...options } = paramsOf(name, values);
    return client.request(name, params, options);
  };
}

function subscriptionOf(client: Client, name: PluginMethodName) {
  return async (...values: unknown[]): Promise<SandboxRegistration> => {
    // The listener comes last, and has to be taken off before the others are matched with their
    // names.
    const listener = values.pop() as (value: JsonValue) => void;
    const { streamId, initial } = await client.subscribe(name, paramsOf(name, values).params, listener);
    // A first value that came with the answer goes to the same listener, before the caller gets
    // the registration.
    if (initial !== undefined) listener(initial);
    return { destroy: () => client.unsubscribe(streamId) };
  };
}

/** As much as the application shows of it to the author. */
const MAX_PROBLEM_CHARACTERS = 4000;

interface Invocation {
  readonly type: "invoke" | "cancel";
  readonly invocationId: string;
  readonly input?: JsonValue;
}

/** Registers what the application runs, and tells it how that went. */
function registrationOf(
  client: Client,
  kind: "commands" | "jobs",
  valuesOf: (event: Invocation) => readonly unknown[],
): (declaration: unknown, handler: (...values: unknown[]) => unknown) => Promise<SandboxRegistration> {
  return async (declaration, handler) => {
    // One entry for each invocation under way, by which a cancel finds the run it means.
    const running = new Map<string, AbortController>();
    const run = async (event: Invocation) => {
      const { invocationId } = event;
      const ending = new AbortController();
      // Entered before the handler starts, so that a cancel can reach it from its first moment.
      running.set(invocationId, ending);
      const { signal } = ending;
      const [first, ...others] = valuesOf(event);
      // A job finds the signal inside its one context, a command in a second argument: input 5
      // gives handler(5, { signal }).
      const values = kind === "jobs" ? [{ ...(first as object), signal }] : [first, ...others, { signal }];
      let problem: string | null = null;
      try {
        await handler(...values);
      } catch (error) {
        console.error(error);
        // The stack says more than the message, but a thrown value may have none or be no Error at
        // all.
        problem = String((error instanceof Error && error.stack) || error).slice(0, MAX_PROBLEM_CHARACTERS);
      }
      running.delete(invocationId);
      const outcome = problem === null ? { ok: true } : { ok: false, problem };
      // A cancelled run reports nothing, even when its handler finished or threw afterwards.
      if (!signal.aborted) await client.request(`${kind}.complete`, { invocationId, ...outcome });
    };
    const { streamId } = await client.subscribe(`${kind}.register`, { declaration }, (snapshot) => {
      const event = snapshot as unknown as Invocation;
      // Not awaited, so that several invocations can overlap and a cancel gets through while one
      // runs.
      if (event.type === "invoke") void run(event);
      else running.get(event.invocationId)?.abort();
    });
    return { destroy: () => client.unsubscribe(streamId) };
  };
}

/**
 * Makes a job's context from its event without the type, and ties the checkpoint to this
 * invocation, so that the handler needn't pass its id.
 */
function jobContextOf(client: Client, { type: _type, ...event }: Invocation): object {
  const { invocationId } = event;
  return {
    ...event,
    checkpoint: {
      get: () => client.request("jobs.checkpointGet", { invocationId }),
      set: (value: JsonValue) => client.request("jobs.checkpointSet", { invocationId, value }),
      delete: () => client.request("jobs.checkpointDelete", { invocationId }),
    },
  };
}
