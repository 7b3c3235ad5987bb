/** Something about this device that is so or isn't, such as whether it has a network. */
export interface ConnectivitySignal {
  current(): boolean;
  subscribe(listener: (value: boolean) => void): () => void;
}

/** Where nobody can tell, all is taken to be well. */
const ALWAYS: ConnectivitySignal = { current: () => true, subscribe: () => () => {} };

/** Whether the system knows of a network. */
export function createNetworkSignal(): ConnectivitySignal {
  if (typeof window === "undefined") return ALWAYS;
  return {
    current: () => navigator.onLine !== false,
    subscribe(listener) {
      const leaving = new AbortController();
      window.addEventListener("online", () => listener(true), { signal: leaving.signal });
      window.addEventListener("offline", () => listener(false), { signal: leaving.signal });
      return () => leaving.abort();
    },
  };
}

/** Whether the window can be seen. */
export function createVisibilitySignal(): ConnectivitySignal {
  if (typeof document === "undefined") return ALWAYS;
  const current = () => document.visibilityState !== "hidden";
  return {
    current,
    subscribe(listener) {
      const tell = () => listener(current());
      document.addEventListener("visibilitychange", tell);
      return () => document.removeEventListener("visibilitychange", tell);
    },
  };
}
