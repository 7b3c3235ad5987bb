import { toBase64 } from "../../../shared/base64";
import { folderOf } from "../../../shared/fs/paths";

type FolderFiles = ReadonlyMap<string, Uint8Array>;

const MIME_TYPES: Readonly<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  svg: "image/svg+xml",
  ico: "image/x-icon",
  bmp: "image/bmp",
  woff: "font/woff",
  woff2: "font/woff2",
  ttf: "font/ttf",
  otf: "font/otf",
  mp3: "audio/mpeg",
  wav: "audio/wav",
  ogg: "audio/ogg",
  mp4: "video/mp4",
  webm: "video/webm",
};

const LEFT_OUT = new Set(["src", "integrity", "crossorigin", "async", "defer", "nonce"]);

/** A reference as a path within the trusted folder, or null when it leads elsewhere or to something hidden. */
export function resolveFolderRelativePath(folder: string, reference: string): string | null {
  const text = reference.trim();
  if (text === "" || /^(?:[a-z][a-z\d+.-]*:|\/|#)/i.test(text)) return null;
  let path: string;
  try {
    path = decodeURIComponent(text.replace(/[?#].*$/s, ""));
  } catch {
    return null;
  }
  const segments = folder === "" ? [] : folder.split("/");
  for (const segment of path.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") segments.push(segment);
    else if (segments.pop() === undefined) return null;
  }
  return segments.length === 0 || segments.some((segment) => segment.startsWith(".")) ? null : segments.join("/");
}

export function toDataUrl(path: string, bytes: Uint8Array): string {
  const extension = /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? "";
  const type = Object.hasOwn(MIME_TYPES, extension) ? MIME_TYPES[extension] : "application/octet-stream";
  return `data:${type};base64,${toBase64(bytes)}`;
}

/** Puts the files of a trusted folder that a page names into the page itself: its frame can load nothing. */
export function inlineFolderAssets({
  html,
  files,
  htmlPath,
}: {
  readonly html: string;
  readonly files: FolderFiles;
  readonly htmlPath: string;
}): { readonly html: string; readonly unresolved: readonly string[] } {
  const page = new DOMParser().parseFromString(html, "text/html");
  const unresolved = new Set<string>();
  const pageFolder = folderOf(htmlPath);
  const decoder = new TextDecoder();

  const find = (folder: string, reference: string): { path: string; bytes: Uint8Array } | null => {
    const path = resolveFolderRelativePath(folder, reference);
    const bytes = path === null ? undefined : files.get(path);
    if (path !== null && !bytes) unresolved.add(reference);
    return path !== null && bytes ? { path, bytes } : null;
  };
  const dataUrl = (folder: string, reference: string): string | null => {
    const file = find(folder, reference);
    return file && toDataUrl(file.path, file.bytes);
  };
  const inlineCss = (css: string, folder: string): string =>
    css
      .replace(/url\(\s*(?:"([^"]*)"|'([^']*)'|([^"'()\s]+))\s*\)/gi, (written, double, single, bare) => {
        const url = dataUrl(folder, double ?? single ?? bare);
        return url ? `url("${url}")` : written;
      })
      .replace(/<(?=\/style)/gi, "\\3C ");

  for (const script of page.querySelectorAll<HTMLScriptElement>("script[src]")) {
    const file = find(pageFolder, script.getAttribute("src")!);
    if (!file) continue;
    const inline = page.createElement("script");
    for (const { name, value } of script.attributes) if (!LEFT_OUT.has(name)) inline.setAttribute(name, value);
    inline.textContent = decoder.decode(file.bytes).replace(/<(?=!--|\/script)/gi, "\\u003C");
    // What was to run after the page now stands behind it, in the same order.
    if (script.hasAttribute("defer") && script.type !== "module") {
      script.remove();
      page.body.append(inline);
    } else script.replaceWith(inline);
  }
  for (const link of page.querySelectorAll<HTMLLinkElement>("link[href]")) {
    const kinds = (link.getAttribute("rel") ?? "").toLowerCase().split(/\s+/);
    if (kinds.includes("stylesheet")) {
      const file = find(pageFolder, link.getAttribute("href")!);
      if (!file) continue;
      const style = page.createElement("style");
      if (link.media) style.media = link.media;
      style.textContent = inlineCss(decoder.decode(file.bytes), folderOf(file.path));
      link.replaceWith(style);
    } else if (kinds.includes("icon")) {
      const url = dataUrl(pageFolder, link.getAttribute("href")!);
      if (url) link.setAttribute("href", url);
    }
  }
  for (const element of page.querySelectorAll("img, source, audio, video")) {
    for (const name of ["src", "poster"]) {
      const url = element.hasAttribute(name) ? dataUrl(pageFolder, element.getAttribute(name)!) : null;
      if (url) element.setAttribute(name, url);
    }
  }
  for (const style of page.querySelectorAll("style"))
    style.textContent = inlineCss(style.textContent ?? "", pageFolder);
  return { html: page.documentElement.outerHTML, unresolved: [...unresolved] };
}
