import { fileNameOf } from "../fs/paths";

export const MAX_PATH_LENGTH = 4096;
export const MAX_EXTENSION_LENGTH = 16;

/** The lower-case extension of a path's last component, or the empty text. A name such as ".bashrc" has none. */
export function assetExtension(path: unknown): string {
  if (typeof path !== "string" || path.length > MAX_PATH_LENGTH) return "";
  const leaf = fileNameOf(path);
  const dot = leaf.lastIndexOf(".");
  const extension = dot > 0 ? leaf.slice(dot + 1) : "";
  return extension.length <= MAX_EXTENSION_LENGTH && /^[A-Za-z0-9]+$/.test(extension) ? extension.toLowerCase() : "";
}

/** Whether the system could launch or install a file of this lower-case extension. Such files are never opened. */
export function isExecutableAssetExtension(extension: string): boolean {
  return EXECUTABLE_EXTENSIONS.has(extension);
}

/** Plain-text sources such as `js` and `sh` are not among them: the code viewer shows those. */
export const EXECUTABLE_EXTENSIONS: ReadonlySet<string> = new Set(
  `action apk app appimage application appx appxbundle bat bin class cmd com command cpl crx deb desktop dll dmg drv
  dylib exe gadget hta inf ins ipa isu jar jnlp jse ko lnk mpkg msc msi msix msixbundle msp mst ocx pif pkg ps1 psm1 reg
  rpm run scf scpt scptd scr sct shb so sys terminal tool url vb vbe vbs vxd wasm webloc workflow ws wsc wsf wsh xbap
  xpi`.split(/\s+/),
);
