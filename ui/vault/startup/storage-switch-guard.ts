/** A view of a service that can be closed while the storage under it is exchanged. */
export interface StorageSwitchGuard<T extends object> {
  readonly value: T;
  /** Refuses new calls and waits for those in flight; fails with the first of them that failed. */
  pause(): Promise<void>;
  resume(): void;
}

interface GuardState {
  switching: boolean;
  /** In the order in which the calls started. */
  readonly inFlight: Set<PromiseLike<unknown>>;
  readonly exempt: ReadonlySet<PropertyKey>;
}

/** Guards every operation of `target` but the `exempt` ones. */
export function createStorageSwitchGuard<T extends object>(
  target: T,
  exempt: ReadonlySet<PropertyKey> = new Set(),
): StorageSwitchGuard<T> {
  const state: GuardState = { switching: false, inFlight: new Set(), exempt };
  return {
    value: guardedView(target, state),
    async pause() {
      state.switching = true;
      const outcomes = await Promise.allSettled(state.inFlight);
      const failed = outcomes.find((outcome) => outcome.status === "rejected");
      if (failed) throw failed.reason;
    },
    resume() {
      state.switching = false;
    },
  };
}

function guardedView<T extends object>(target: T, state: GuardState): T {
  // A proxy may not answer for the members of a frozen object, so it stands before an empty one.
  const shell = Object.create(Object.getPrototypeOf(target)) as T;
  return new Proxy(shell, {
    has: (_, name) => Reflect.has(target, name),
    set: (_, name, value) => Reflect.set(target, name, value),
    get(_, name) {
      const member: unknown = Reflect.get(target, name);
      if (typeof member !== "function") return member;
      return (...args: unknown[]) => {
        if (state.switching && !state.exempt.has(name)) {
          throw new Error("Storage is switching. Please retry when the vault is ready.");
        }
        const result: unknown = member.apply(target, args);
        if (name === "createBackgroundIoScope") return guardedView(result as object, state);
        if (isPromiseLike(result)) track(result, state.inFlight);
        return result;
      };
    },
  });
}

function track(call: PromiseLike<unknown>, inFlight: Set<PromiseLike<unknown>>): void {
  inFlight.add(call);
  const forget = () => {
    inFlight.delete(call);
  };
  call.then(forget, forget);
}

function isPromiseLike(value: unknown): value is PromiseLike<unknown> {
  return typeof value === "object" && value !== null && typeof (value as { then?: unknown }).then === "function";
}
