/*
 * Shows a block's picture, or its label when there is none to show. The source text is parsed into
 * a web address or a vault file name; an effect turns that into an address for the image element,
 * whose load and error events then move the state to ready or failed. The button that enlarges the
 * picture appears only once it is ready.
 */
import { type ReactNode, type SyntheticEvent, useEffect, useState } from "react";
import { decodeReadable } from "../../../shared/decode-readable";
import { openImageViewer } from "../../editor/kit/image-viewer";
import { openAssetTarget } from "../../editor/kit/open-asset";
import { whenVaultChanges } from "../../editor/live-preview/vault-changes";
import { keepToItself } from "../toolbars/events";
import { useSurface } from "./surface-context";

/** The picture that a block of text consists of. */
export interface ImagePreviewSource {
  readonly filename: string;
  /** Null for a file of the vault. */
  readonly url: string | null;
  readonly alt: string;
}

/**
 * Returns null for text that doesn't start with an image. Neither pattern reaches to the end of
 * the text, so whatever follows the image is ignored.
 */
export function parseImagePreviewSource(source: string): ImagePreviewSource | null {
  const text = source.trim();
  // The name stops at a bar or hash, so ![[photo.png|300]] gives photo.png.
  const embedded = /^!\[\[([^\]|#]+)/.exec(text)?.[1];
  if (embedded !== undefined) return { filename: embedded.trim(), url: null, alt: embedded };
  const image = /^!\[([^\]]*)\]\(\s*(?:<([^>]*)>|([^\s)]*))/.exec(text);
  // A target in angle brackets may contain spaces and lands in the second group; a bare one ends
  // at a space or closing bracket and lands in the third. An empty target counts as no image.
  const written = image?.[2] ?? image?.[3];
  if (!image || !written) return null;
  const target = decodeReadable(written);
  const alt = image[1] || target;
  if (!/^https?:/i.test(target)) return { filename: target, url: null, alt };
  // Query and fragment go first, then the last path segment is taken: pics/cat.png?w=80 ends as
  // cat.png. A target that ends in a slash leaves nothing, so the whole target serves as the name.
  const filename =
    target
      .replace(/[?#].*$/, "")
      .split("/")
      .at(-1) || target;
  return { filename, url: target, alt };
}

export interface MindmapImagePreviewProps {
  readonly source: string;
  /** Stands in for a picture that can't be shown. */
  readonly label: string;
}

export function MindmapImagePreview({ source, label }: MindmapImagePreviewProps) {
  const { session } = useSurface();
  const { vault, noteId } = session.props;
  const [address, setAddress] = useState<string | null>(null);
  const [state, setState] = useState<"loading" | "ready" | "failed">("loading");

  useEffect(() => {
    const image = parseImagePreviewSource(source);
    const isShared = vault.workspaceContext.kind === "shared-workspace";
    let isCurrent = true;
    let stopFollowing = () => {};
    // Starts as undefined rather than null, so that a first answer of null still counts as new and
    // sets the failed state.
    let shown: string | null | undefined;
    const show = (found: string | null) => {
      // Drops answers that arrive after the cleanup, and repeated ones: with an unchanged address
      // the image element need not load again, and the state would stay at loading.
      if (!isCurrent || found === shown) return;
      shown = found;
      setAddress(found);
      setState(found ? "loading" : "failed");
    };
    setAddress(null);
    setState("loading");
    // A picture of the web would tell a stranger who looks at their note.
    if (!image || (image.url && isShared)) show(null);
    else if (image.url) show(image.url);
    else {
      // A rejected lookup is treated like a missing file, so both end in the fallback.
      const load = () =>
        void vault.getAssetUrl(image.filename, noteId ? { sourceNoteId: noteId } : {}).then(show, () => show(null));
      load();
      // Another program may put another picture into the file.
      stopFollowing = whenVaultChanges(vault, load);
    }
    // Runs on unmount and before the effect starts over for another source, note or vault, so that
    // a late answer can't overwrite the newer picture.
    return () => {
      isCurrent = false;
      stopFollowing();
    };
  }, [vault, source, noteId]);

  const image = parseImagePreviewSource(source);
  // The label also stands in for text that holds no image, even before the effect has set the
  // failed state.
  if (state === "failed" || !image) return <PreviewFallback label={label} />;
  const { alt, filename, url } = image;
  return (
    <div className="canvas-mindmap-image">
      {address ? (
        <img
          src={address}
          alt={alt}
          draggable={false}
          onLoad={() => setState("ready")}
          onError={() => setState("failed")}
        />
      ) : (
        <span className="canvas-mindmap-image-loading">{label}</span>
      )}
      {state === "ready" && address && (
        <MaximiseButton
          title={url ? "View full screen" : "Open in floating window"}
          name={url ? "View image full screen" : "Open image in floating window"}
          onOpen={() =>
            url
              ? openImageViewer(address, { title: filename, alt })
              : openAssetTarget(vault, filename, { sourceNoteId: noteId, title: filename, alt })
          }
        />
      )}
    </div>
  );
}

/** The name of what can't be shown. */
export function PreviewFallback({ label }: { readonly label: ReactNode }) {
  return (
    <div className="canvas-mindmap-preview-fallback">
      <span className="canvas-mindmap-preview-glyph" aria-hidden="true">
        ◈
      </span>
      <span className="canvas-mindmap-preview-glyph-label">{label}</span>
    </div>
  );
}

export interface MaximiseButtonProps {
  readonly title: string;
  readonly name: string;
  readonly onOpen: () => unknown;
}

export function MaximiseButton({ title, name, onOpen }: MaximiseButtonProps) {
  const open = (event: SyntheticEvent) => {
    // Keeps the click from the elements around the button, so that opening the picture doesn't
    // also count as a click on them.
    event.stopPropagation();
    onOpen();
  };
  return (
    <button
      type="button"
      className="canvas-mindmap-image-maximise nodrag"
      data-tooltip={title}
      aria-label={name}
      tabIndex={-1}
      onPointerDown={keepToItself}
      onDoubleClick={keepToItself}
      onClick={open}
    >
      <span aria-hidden="true">⛶</span>
    </button>
  );
}
