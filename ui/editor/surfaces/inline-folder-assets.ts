/*
 * Turns a page and the files around it into one piece of HTML that carries its scripts, styles,
 * pictures and sounds within itself. A reference is resolved to a path in the file map, its type
 * is read from the extension and compared with the kinds that its place accepts, and the bytes go
 * in as text or as a base64 data URL. A reference that fails stays in the page as written. If it
 * led to a path, it is also reported, either as missing or as a file of another kind.
 */
import { toBase64 } from "../../../shared/base64";
import { folderOf } from "../../../shared/fs/paths";

type FolderFiles = ReadonlyMap<string, Uint8Array>;

/** All that a page gets. Notes may lie beside it, and it can send to the web whatever it knows. */
const MIME_TYPES: Readonly<Record<string, string>> = {
  js: "text/javascript",
  mjs: "text/javascript",
  css: "text/css",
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
  flac: "audio/flac",
  m4a: "audio/mp4",
  aac: "audio/aac",
  mp4: "video/mp4",
  m4v: "video/mp4",
  mov: "video/quicktime",
  webm: "video/webm",
};

const SHOWN = /^(?:image|audio|video)\//;
/**
 * Attributes that a script loses when its text moves inline. With `src` kept, the browser would
 * ignore the text.
 */
const LEFT_OUT = new Set(["src", "integrity", "crossorigin", "async", "defer", "nonce"]);

/** A reference as a path within the trusted folder, or null when it leads elsewhere or to something hidden. */
export function resolveFolderRelativePath(folder: string, reference: string): string | null {
  const text = reference.trim();
  if (text === "" || /^(?:[a-z][a-z\d+.-]*:|\/|#)/i.test(text)) return null;
  let path: string;
  try {
    // The query and fragment go before decoding, so that an encoded mark stays part of the name:
    // "a%23b.png?v=2" becomes "a#b.png". Malformed encoding such as "100%.png" throws and gives
    // null.
    path = decodeURIComponent(text.replace(/[?#].*$/s, ""));
  } catch {
    return null;
  }
  const segments = folder === "" ? [] : folder.split("/");
  // Splitting after decoding makes "%2e%2e" climb like "..". From "site/css", "../img/x.png" drops
  // "css" and gives "site/img/x.png"; climbing above the root gives null.
  for (const segment of path.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") segments.push(segment);
    else if (segments.pop() === undefined) return null;
  }
  return segments.length === 0 || segments.some((segment) => segment.startsWith(".")) ? null : segments.join("/");
}

function typeOf(path: string): string {
  // "a/Logo.PNG" gives "png". An unknown or absent extension ends as an empty type, which matches
  // none of the kinds asked for below.
  const extension = /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? "";
  return Object.hasOwn(MIME_TYPES, extension) ? MIME_TYPES[extension]! : "";
}

/**
 * Puts the files of a trusted folder that a page names into the page itself: its frame can load nothing. A file that is
 * something else than what the page takes it for is `withheld`.
 */
export function inlineFolderAssets({
  html,
  files,
  htmlPath,
}: {
  readonly html: string;
  readonly files: FolderFiles;
  readonly htmlPath: string;
}): { readonly html: string; readonly unresolved: readonly string[]; readonly withheld: readonly string[] } {
  const page = new DOMParser().parseFromString(html, "text/html");
  const unresolved = new Set<string>();
  const withheld = new Set<string>();
  const pageFolder = folderOf(htmlPath);
  const decoder = new TextDecoder();

  const find = (folder: string, reference: string, kind: RegExp): { path: string; bytes: Uint8Array } | null => {
    const path = resolveFolderRelativePath(folder, reference);
    if (path === null) return null;
    const bytes = files.get(path);
    if (bytes && kind.test(typeOf(path))) return { path, bytes };
    // An empty file still counts as present, since its byte array is truthy. A script whose `src`
    // names an existing "notes.md" is withheld. References that resolve to null have returned
    // earlier and are in neither list.
    (bytes ? withheld : unresolved).add(reference);
    return null;
  };
  const dataUrl = (folder: string, reference: string, kind: RegExp): string | null => {
    const file = find(folder, reference, kind);
    return file && `data:${typeOf(file.path)};base64,${toBase64(file.bytes)}`;
  };
  const inlineCss = (css: string, folder: string): string =>
    css
      .replace(/url\(\s*(?:"([^"]*)"|'([^']*)'|([^"'()\s]+))\s*\)/gi, (written, double, single, bare) => {
        // One of the three groups is set, depending on the quotes. An empty quoted url() resolves
        // to null and is left as written.
        const url = dataUrl(folder, double ?? single ?? bare, /^(?:image|font)\//);
        return url ? `url("${url}")` : written;
      })
      .replace(/<(?=\/style)/gi, "\\3C ");

  for (const script of page.querySelectorAll<HTMLScriptElement>("script[src]")) {
    const file = find(pageFolder, script.getAttribute("src")!, /javascript$/);
    if (!file) continue;
    const inline = page.createElement("script");
    for (const { name, value } of script.attributes) if (!LEFT_OUT.has(name)) inline.setAttribute(name, value);
    // Either sequence could change where the script ends once the HTML is parsed again. Inside a
    // JavaScript string, the escape still reads as "<".
    inline.textContent = decoder.decode(file.bytes).replace(/<(?=!--|\/script)/gi, "\\u003C");
    // What was to run after the page now stands behind it, in the same order.
    if (script.hasAttribute("defer") && script.type !== "module") {
      // A module is deferred even when inline, so it can stay in place; a classic script would run
      // at once there.
      script.remove();
      page.body.append(inline);
    } else script.replaceWith(inline);
  }
  for (const link of page.querySelectorAll<HTMLLinkElement>("link[href]")) {
    const kinds = (link.getAttribute("rel") ?? "").toLowerCase().split(/\s+/);
    if (kinds.includes("stylesheet")) {
      const file = find(pageFolder, link.getAttribute("href")!, /css$/);
      if (!file) continue;
      const style = page.createElement("style");
      if (link.media) style.media = link.media;
      // Paths in a stylesheet start from its own folder, not from the page's, so they are resolved
      // with that folder here.
      style.textContent = inlineCss(decoder.decode(file.bytes), folderOf(file.path));
      link.replaceWith(style);
    } else if (kinds.includes("icon")) {
      const url = dataUrl(pageFolder, link.getAttribute("href")!, /^image\//);
      if (url) link.setAttribute("href", url);
    }
  }
  for (const element of page.querySelectorAll("img, source, audio, video")) {
    for (const name of ["src", "poster"]) {
      const url = element.hasAttribute(name) ? dataUrl(pageFolder, element.getAttribute(name)!, SHOWN) : null;
      if (url) element.setAttribute(name, url);
    }
  }
  for (const style of page.querySelectorAll("style"))
    style.textContent = inlineCss(style.textContent ?? "", pageFolder);
  return { html: page.documentElement.outerHTML, unresolved: [...unresolved], withheld: [...withheld] };
}
