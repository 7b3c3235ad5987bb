/*
 * Builds plug-in packages as records from vault path to text, which a test can spread among its
 * notes or write over an installed package, and a Node option that diverts outgoing TLS
 * connections to a local port. The manifest is made from the same record of files that is
 * installed, so one call yields both. The option carries its whole program in a data URL.
 */
import { TEST_CERTIFICATE } from "../../host/plugin-network/test-server";
import { packageOf } from "../../ui/records/plugin-api/test-manifest";

/** The files of a package as they lie in a vault. The first file is its entry. */
export function installedPackage(
  id: string,
  files: Readonly<Record<string, string>>,
  changes: Readonly<Record<string, unknown>> = {},
): Record<string, string> {
  // `changes` is spread last and may replace even `id` or `name`, while the folder keeps the `id`
  // argument.
  const manifest = JSON.stringify(packageOf(files, { id, name: id, ...changes }), null, 2);
  const entries = Object.entries({ "manifest.json": manifest, ...files });
  return Object.fromEntries(entries.map(([path, text]) => [`.quimbel/plugins/${id}/${path}`, text]));
}

/**
 * Goes into the manifest and, as JSON, into the code, so that what is declared and what is
 * registered agree.
 */
const COUNTER = {
  views: [{ id: "panel", title: "Counter" }],
  commands: [{ id: "reset", title: "Reset the counter" }],
  navigationItems: [{ id: "open", title: "Counter", view: "panel" }],
};

/** A package with a view that counts presses, which it keeps. */
export function counterPackage(greeting: string, changes: Readonly<Record<string, unknown>> = {}) {
  // `show` starts empty, so the command does nothing until a view has been created. Creating a
  // view sets the label directly and pushes no state.
  const main = `
    const { views: [view], commands: [command] } = ${JSON.stringify(COUNTER)};
    export function activate(api) {
      let show = () => {};
      api.commands.register(command, () => show(0));
      api.views.register({ ...view, create(context, container) {
        const button = container.appendChild(document.createElement("button"));
        let count = context.initialState ?? 0;
        show = (next) => {
          count = next;
          button.textContent = "${greeting} " + count;
          context.pushState(count);
        };
        button.onclick = () => show(count + 1);
        button.textContent = "${greeting} " + count;
        return { getState: () => count };
      } });
    }`;
  return installedPackage("counter", { "main.js": main }, { contributes: COUNTER, ...changes });
}

/** Leads the host to a server on this machine as if it were one of the internet. */
export function leadTo(port: number): string {
  // `connect` is taken before it is replaced, or the wrapper would call itself.
  // `syncBuiltinESMExports` carries both replacements over to named imports.
  const code = `
    import dns from "node:dns/promises";
    import { syncBuiltinESMExports } from "node:module";
    import tls from "node:tls";
    const { connect } = tls;
    const [port, ca] = ${JSON.stringify([port, TEST_CERTIFICATE])};
    dns.lookup = async () => [{ address: "93.184.0.1", family: 4 }];
    tls.connect = (options) => {
      const socket = connect({ ...options, host: "127.0.0.1", port, ca });
      return Object.defineProperty(socket, "remoteAddress", { value: options.host });
    };
    syncBuiltinESMExports();`;
  return `--import="data:text/javascript,${encodeURIComponent(code)}"`;
}
