import { createDocument, impl } from "@mixmark-io/domino";
import { PluginHostError } from "../../../../ui/plugins/contracts/errors";
import { rewriteStyleUrls } from "../../../../ui/plugins/host/plugin-styles";
import { buildSandboxBootstrapDocument } from "../../../../ui/plugins/sandbox/page-document";
import type { PackagedManifest } from "../../../../ui/records/plugin-api/manifest";
import { tellFindings } from "./findings";

type Files = ReadonlyMap<string, Uint8Array<ArrayBuffer>>;

/** Reads the page and the style sheets of a package as the application does when it starts the plug-in. */
export async function checkShownFiles(manifest: PackagedManifest, files: Files): Promise<void> {
  try {
    if (manifest.runtime === "sandboxed-page") {
      const snapshot = { pluginId: manifest.id, digest: "", manifest, files };
      await withDocuments(() => buildSandboxBootstrapDocument(snapshot));
      return;
    }
    for (const path of manifest.styles ?? []) {
      const css = new TextDecoder().decode(files.get(path));
      await rewriteStyleUrls(path, css, new Set(manifest.assets), async (asset) => asset);
    }
  } catch (error) {
    if (!(error instanceof PluginHostError)) throw error;
    throw tellFindings("The application would refuse to start this plug-in.", [error]);
  }
}

/** What the application reads pages with belongs to windows. This stands in for it meanwhile. */
async function withDocuments(work: () => Promise<unknown>): Promise<void> {
  // Lists of elements can't be gone through here.
  Object.getPrototypeOf(createDocument().head.children)[Symbol.iterator] = Array.prototype[Symbol.iterator];
  const DOMParser = class {
    parseFromString = (text: string) => createDocument(text);
  };
  const { DOMParser: parser, Element, Node } = globalThis;
  Object.assign(globalThis, { DOMParser, Element: impl.Element, Node: impl.Node });
  try {
    await work();
  } finally {
    Object.assign(globalThis, { DOMParser: parser, Element, Node });
  }
}
