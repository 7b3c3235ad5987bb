/**
 * Runs first in the cage of a page: it asks for the page's plan, files and port, builds the page of them, and runs its
 * scripts. Its text goes into the policy by its digest, and is the same for all plug-ins.
 */
export const BOOTSTRAP_SCRIPT = `
(() => {
  const nonce = document.currentScript.dataset.quimbelBootstrapNonce;
  const host = parent;
  // The window shines through where the page has no ground of its own.
  const look = ({ colorScheme }) => {
    document.documentElement.style.colorScheme = colorScheme;
  };
  // The page's own scripts can change what is called here, and would then press keys that nobody pressed. So this calls
  // only what it found before they ran, and no list, text or event by its methods.
  const followKeys = (port) => {
    const { apply } = Reflect;
    const methodOf = (type, name) => {
      const { value } = Object.getOwnPropertyDescriptor(type.prototype, name);
      return (event, ...args) => apply(value, event, args);
    };
    const readerOf = (type, name) => {
      const { get } = Object.getOwnPropertyDescriptor(type.prototype, name);
      return (event) => apply(get, event, []);
    };
    const [codeOf, keyCodeOf, keyOf, isRepeated] = ["code", "keyCode", "key", "repeat"].map((name) =>
      readerOf(KeyboardEvent, name),
    );
    const { fromCharCode } = String;
    const [hasCtrl, hasAlt, hasShift, hasMeta] = ["ctrl", "alt", "shift", "meta"].map((name) =>
      readerOf(KeyboardEvent, name + "Key"),
    );
    const isComposing = readerOf(KeyboardEvent, "isComposing");
    const isHeld = methodOf(KeyboardEvent, "getModifierState");
    const wasHandled = readerOf(Event, "defaultPrevented");
    const take = methodOf(Event, "preventDefault");
    const dataOf = readerOf(MessageEvent, "data");
    const send = port.postMessage.bind(port);
    const [toLower, toUpper, includes] = ["toLowerCase", "toUpperCase", "includes"].map((name) =>
      methodOf(String, name),
    );
    const fieldOf = methodOf(Element, "closest");
    const page = document;
    const focusedOf = readerOf(Document, "activeElement");
    const writes = (key, usual) => {
      if (key.length !== 1 || includes(usual, key)) return false;
      if (toLower(key) === toUpper(key) && !(key >= "!" && key <= "~")) return false;
      const focused = focusedOf(page);
      return focused !== null && fieldOf(focused, "input, textarea, select, [contenteditable]") !== null;
    };
    let presses = {};
    port.onmessage = (event) => {
      presses = dataOf(event);
    };
    addEventListener("keydown", (event) => {
      // What an input method composes, or AltGr writes, is text.
      if (!event.isTrusted || wasHandled(event) || isComposing(event) || isHeld(event, "AltGraph")) return;
      // A letter is the one of the keyboard's layout, as for keys pressed outside of the cage.
      const keyCode = keyCodeOf(event);
      const code = keyCode >= 65 && keyCode <= 90 ? "Key" + fromCharCode(keyCode) : codeOf(event);
      const ctrlKey = hasCtrl(event);
      const altKey = hasAlt(event);
      const shiftKey = hasShift(event);
      const metaKey = hasMeta(event);
      const press = presses[code + " " + ctrlKey + " " + altKey + " " + shiftKey + " " + metaKey];
      // On a Mac, Option writes letters that some languages need. The text names those for which nobody presses it.
      if (!press || (press !== true && writes(keyOf(event), press))) return;
      take(event);
      send({ code, key: keyOf(event), ctrlKey, altKey, shiftKey, metaKey, repeat: isRepeated(event) });
    });
  };
  const start = ({ context, plan, files }, port, keys) => {
    followKeys(keys);
    let isReady = false;
    const report = (kind, code) => port.postMessage({ type: "quimbel-sandbox:report", nonce, kind, code });
    const failed = (isLate = false) => {
      report("failure", isLate ? "plugin.sandbox.load-timeout" : "plugin.sandbox.crash");
    };
    const crash = () => {
      if (!isReady) failed();
    };
    addEventListener("error", crash);
    addEventListener("unhandledrejection", crash);
    // The policy ends a page that sends a form somewhere. One whose author forgot to keep it here should go on.
    addEventListener("submit", (event) => {
      const { submitter, target } = event;
      if ((submitter?.formMethod || target.method) !== "dialog") event.preventDefault();
    });
    addEventListener("securitypolicyviolation", () => report("failure", "plugin.sandbox.csp-violation"));
    const addresses = new Map(
      files.map(({ path, mediaType, buffer }) => [path, URL.createObjectURL(new Blob([buffer], { type: mediaType }))]),
    );
    const make = (node) => {
      if (typeof node === "string") return document.createTextNode(node);
      const element = document.createElementNS(node.namespace, node.name);
      for (const [name, value] of node.attributes) {
        element.setAttribute(name, typeof value === "string" ? value : addresses.get(value.path));
      }
      element.append(...node.children.map(make));
      return element;
    };
    const styled = plan.styles.map(({ text, replacements }) => {
      const css = replacements.reduce((all, { token, path }) => all.replaceAll(token, addresses.get(path)), text);
      const link = document.createElement("link");
      link.rel = "stylesheet";
      link.href = URL.createObjectURL(new Blob([css], { type: "text/css" }));
      document.head.append(link);
      return new Promise((resolve) => {
        link.onload = resolve;
        link.onerror = resolve;
      });
    });
    for (const [name, value] of plan.bodyAttributes) document.body.setAttribute(name, value);
    document.body.append(...plan.body.map(make));
    const loaded = () => {
      isReady = true;
      report("ready");
    };
    const resources = Object.freeze(Object.fromEntries(addresses));
    const value = Object.freeze({ port, context, resources, loaded, failed });
    Object.defineProperty(globalThis, "__QUIMBEL_SANDBOX__", { value });
    void Promise.all(styled).then(() => {
      for (const { kind, source } of plan.scripts) {
        const script = document.createElement("script");
        if (kind === "module") script.type = "module";
        script.async = false;
        script.textContent = source;
        document.body.append(script);
      }
    });
  };
  const receive = ({ source, data, ports }) => {
    if (source !== host || data?.nonce !== nonce) return;
    removeEventListener("message", receive);
    look(data);
    addEventListener("message", (event) => {
      if (event.source === host && event.data?.nonce === nonce) look(event.data);
    });
    start(data, ports[0], ports[1]);
  };
  addEventListener("message", receive);
  host.postMessage({ type: "quimbel-sandbox:request", nonce }, "*");
})();
`;

/** The last script of every page. Modules run after all others, in their order. */
export const LOADED_SCRIPT = "__QUIMBEL_SANDBOX__.loaded();";

/**
 * The type on the messages by which the bootstrap tells how its page fares. The script above
 * spells the same text itself, since nothing is interpolated into it, so both have to change
 * together. A report also carries the nonce and a kind: "ready" without a code, or "failure" with
 * the code for a crash, a late load or a breach of the policy. Errors and unhandled rejections
 * count as a crash until loaded() has run, while a breach of the policy is reported at any time.
 */
export const SANDBOX_REPORT = "quimbel-sandbox:report";
