import { encodeText } from "../../../shared/encode-text";
import { isPlainObject } from "../../../shared/json/values";
import { PLUGIN_ERRORS, type PluginErrorCode } from "../../records/plugin-api/error-codes";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import {
  collectDeclaredResources,
  type DeclaredResources,
  describeInvalidArgument,
  findUndeclaredName,
} from "../../records/plugin-api/method-calls";
import type {
  Disposable,
  PluginComponent,
  PluginMethods,
  PluginSearchStore,
} from "../../records/plugin-api/method-types";
import { methodOf, type PluginMethodName } from "../../records/plugin-api/methods";
import { PluginHostError } from "../contracts/errors";
import type { ActivationRequest, ActivationServices } from "../contracts/sessions";
import { AnswerPace } from "./answer-pace";
import { isThenable } from "./plugin-scope";
import { PLATFORM_TIMERS, type PluginTimers } from "./timers";

/** More calls at once than any plug-in needs; who has that many running waits for none of them. */
const MAX_RUNNING_CALLS = 64;

/** The others are short, or wait for a person, a view or a server, which takes none of the window's time. */
const VAULT_CALL = /^(?:notes|metadata|search|assets)\./;

type AnyFunction = (...values: readonly unknown[]) => unknown;

/**
 * Stands between a plug-in and everything that it can call. Each call is asked, in this order: does the plug-in still
 * run, may this part of it call, was it permitted, is it too early, are the arguments right, does the manifest name what
 * they name, and is there room. What comes back is measured.
 */
export class PluginGate {
  private readonly resources: DeclaredResources;
  private readonly open = new Map<PluginMethodName, number>();
  /** Some can wait for the disk while others are answered. Whole files each hold up the window for a while. */
  private readonly pace = { words: new AnswerPace(4), files: new AnswerPace(1) };
  private running = 0;

  constructor(
    private readonly activation: ActivationRequest,
    private readonly methods: ActivationServices["methods"],
    private readonly timers: PluginTimers = PLATFORM_TIMERS,
  ) {
    this.resources = collectDeclaredResources(activation.manifest);
  }

  /** Whether the plug-in could ever call the method here. What it can't call isn't offered. */
  offers(name: PluginMethodName): boolean {
    const { callers, permission } = methodOf(name);
    const { caller, plugin } = this.activation;
    const isPermitted = permission === null || plugin.permissions.includes(permission);
    return isPermitted && callers.includes(caller) && this.methods[name] !== undefined;
  }

  /** The method as the plug-in may call it, with its arguments in their order. */
  enter<Name extends PluginMethodName>(name: Name): PluginMethods[Name] {
    return ((...values: readonly unknown[]) => this.call(name, values)) as PluginMethods[Name];
  }

  /** `signal` is for callers whose arguments can't carry one. */
  call(name: PluginMethodName, values: readonly unknown[], signal?: AbortSignal): unknown {
    const run = this.methods[name] as AnyFunction;
    const { kind } = methodOf(name);
    if (kind === "call") return this.runCall(name, run, values, signal);
    this.admit(name, values);
    switch (kind) {
      case "subscription":
        return this.subscribe(name, run, values);
      case "store":
        return this.openStore(name, run, values);
      case "registration":
        return this.opened(name, (close) => {
          const registration = run(...values) as Disposable;
          return this.activation.scope.trackRegistration(() => {
            close();
            registration.dispose();
          });
        });
      case "component":
        return this.mount(name, run, values);
    }
  }

  private admit(name: PluginMethodName, values: readonly unknown[]): void {
    const { scope } = this.activation;
    const { kind, preview, opensUi } = methodOf(name);
    scope.assertActive();
    if (!this.offers(name)) throw refusal("permission-denied", `The plugin may not call ${name}.`);
    if (scope.preview && !scope.committed && !preview) {
      const what = kind === "subscription" ? name : `${name} side effects`;
      throw new PluginHostError("preview.side-effect-denied", `Preview mode denies ${what} until commit.`);
    }
    if (opensUi && !scope.activationComplete) {
      const message = `${name} cannot construct UI during plugin activation.`;
      throw new PluginHostError("plugin.activation-side-effect-denied", message);
    }
    const invalid = describeInvalidArgument(name, values);
    if (invalid !== null) throw refusal("invalid-input", `The argument "${invalid}" of ${name} is invalid.`);
    const undeclared = findUndeclaredName(name, values, this.resources);
    if (undeclared !== null) {
      throw refusal("permission-denied", `The manifest doesn't declare what "${undeclared}" of ${name} names.`);
    }
  }

  private async runCall(
    name: PluginMethodName,
    run: AnyFunction,
    values: readonly unknown[],
    signal?: AbortSignal,
  ): Promise<unknown> {
    this.admit(name, values);
    if (this.running >= MAX_RUNNING_CALLS) throw refusal("quota-exceeded");
    const { scope } = this.activation;
    const { timeoutMs, bytes } = methodOf(name);
    const own = new AbortController();
    const stop = AbortSignal.any([scope.signal, own.signal, ...(signal ? [signal] : [])]);
    const timer = timeoutMs === null ? null : this.timers.setTimeout(() => own.abort("timeout"), timeoutMs);
    this.running += 1;
    try {
      const work = async () => {
        if (stop.aborted) throw refusal("cancelled");
        return untilStopped(Promise.resolve(run(...withSignal(name, values, stop))), stop);
      };
      const pace = this.pace[bytes.result > 0 ? "files" : "words"];
      const answer = await (VAULT_CALL.test(name) ? pace.run(work) : work());
      scope.assertActive();
      assertFits(answer, bytes.result);
      return freezeData(answer);
    } catch (error) {
      if (own.signal.aborted) throw refusal("timeout");
      throw error;
    } finally {
      this.running -= 1;
      if (timer !== null) this.timers.clearTimeout(timer);
    }
  }

  private subscribe(name: PluginMethodName, run: AnyFunction, values: readonly unknown[]): Disposable {
    const { scope } = this.activation;
    const count = methodOf(name).params.length;
    const listener = values[count];
    if (typeof listener !== "function") throw refusal("invalid-input", `${name} needs a listener.`);
    const tell = (value: unknown) => {
      if (!scope.aborted) listener(value);
    };
    return this.opened(name, (close) => {
      const subscription = scope.subscribe(() => run(...values.slice(0, count), tell) as Disposable);
      return Object.freeze({
        dispose: () => {
          close();
          subscription.dispose();
        },
      });
    });
  }

  private openStore(name: PluginMethodName, run: AnyFunction, values: readonly unknown[]): PluginSearchStore {
    const { store, handle } = this.opened(name, (close) => {
      const started = run(...values) as PluginSearchStore;
      const end = () => {
        close();
        started.destroy();
      };
      return { store: started, handle: this.activation.scope.trackSubscription(end) };
    });
    return Object.freeze<PluginSearchStore>({
      get snapshot() {
        return store.snapshot;
      },
      get diagnostics() {
        return store.diagnostics;
      },
      get hasNextPage() {
        return store.hasNextPage;
      },
      subscribe: (listener) => store.subscribe(listener),
      unsubscribe: (listener) => store.unsubscribe(listener),
      setVisible: (isVisible) => store.setVisible(isVisible),
      nextPage: () => store.nextPage(),
      loadMore: () => store.loadMore(),
      retry: () => store.retry(),
      destroy: () => handle.dispose(),
    });
  }

  /**
   * A part of the application lives no longer than the plug-in, also when it comes after the plug-in has gone. One that
   * the plug-in ends itself is forgotten: a view may draw another one every second.
   */
  private mount(name: PluginMethodName, run: AnyFunction, values: readonly unknown[]): unknown {
    const { scope } = this.activation;
    const mounted = run(...values);
    if (!isThenable(mounted)) {
      const component = mounted as PluginComponent;
      return Object.freeze({ ...component, destroy: scope.trackComponent(component).dispose });
    }
    let component: PluginComponent | null = null;
    let isDestroyed = false;
    const { dispose: destroy } = scope.trackComponent(() => {
      isDestroyed = true;
      return component?.destroy();
    });
    return Promise.resolve(mounted).then((arrived) => {
      component = arrived as PluginComponent;
      if (typeof component?.destroy !== "function") {
        throw new TypeError(`${name} must resolve to a destroyable component handle.`);
      }
      if (isDestroyed) component.destroy();
      return Object.freeze({ ...component, destroy });
    });
  }

  /** Opens something that counts until `close` is called. */
  private opened<T>(name: PluginMethodName, start: (close: () => void) => T): T {
    const { maxOpen } = methodOf(name);
    const count = this.open.get(name) ?? 0;
    if (maxOpen !== null && count >= maxOpen) throw refusal("quota-exceeded");
    this.open.set(name, count + 1);
    let isOpen = true;
    const close = () => {
      if (isOpen) this.open.set(name, this.open.get(name)! - 1);
      isOpen = false;
    };
    try {
      return start(close);
    } catch (error) {
      close();
      throw error;
    }
  }
}

function refusal(code: PluginErrorCode, message: string = PLUGIN_ERRORS[code].message): PluginHostError {
  return new PluginHostError(code, message);
}

/** Puts a signal into the argument that takes one, beside the caller's own. */
function withSignal(name: PluginMethodName, values: readonly unknown[], stop: AbortSignal): readonly unknown[] {
  const { params } = methodOf(name);
  const index = params.findIndex(([, shape]) => shape.takesSignal);
  if (index < 0) return values;
  const options = isPlainObject(values[index]) ? values[index] : {};
  const own = options["signal"];
  const signal = own instanceof AbortSignal ? AbortSignal.any([own, stop]) : stop;
  return params.map((_, at) => (at === index ? { ...options, signal } : values[at]));
}

async function untilStopped(work: Promise<unknown>, stop: AbortSignal): Promise<unknown> {
  let onStop = () => {};
  const stopped = new Promise<never>((_, reject) => {
    onStop = () => reject(refusal("cancelled"));
    if (stop.aborted) onStop();
    else stop.addEventListener("abort", onStop, { once: true });
  });
  try {
    return await Promise.race([work, stopped]);
  } finally {
    stop.removeEventListener("abort", onStop);
    // What comes too late reaches nobody.
    work.catch(() => undefined);
  }
}

/** What a service answers has to fit one message, with the bytes that may travel beside it. */
function assertFits(answer: unknown, maxBytes: number): void {
  if (answer === undefined) return;
  let bytes = 0;
  const text = JSON.stringify(answer, (_name, value: unknown) => {
    if (!(value instanceof Uint8Array)) return value;
    bytes += value.length;
    return null;
  });
  const isTooLong = encodeText(text).length > PLUGIN_LIMITS.serializedMessageBytes;
  if (isTooLong || bytes > maxBytes) throw refusal("result-too-large");
}

/** Freezes records and lists. Bytes can't be frozen, and belong to whoever asked for them. */
function freezeData<T>(value: T): T {
  if (typeof value !== "object" || value === null || ArrayBuffer.isView(value) || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freezeData(member);
  return Object.freeze(value);
}
