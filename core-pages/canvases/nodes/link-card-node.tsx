/*
 * Draws a web address as a card on the canvas and, for a video, puts a player in it on request.
 * Each render reads the address, title and kind from the stored props, filters the address when
 * the workspace is shared, and picks what goes under the title: nothing when only the title fits,
 * the player, the address as a link, or a notice that there is none. The only state is the id of
 * the video that was played.
 */
import { useState } from "react";
import { asPlainObject } from "../../../shared/json/values";
import { openExternalLink } from "../../../ui/editor/kit/external-links";
import { filterUntrustedAddress, normalizeLinkAddress } from "../../../ui/note/links/link-addresses";
import { parseYouTubeUrl } from "../../../ui/note/links/media-url";
import { LINK_CARD_NODE } from "../../../ui/records/canvas/constants";
import { providerForUrl } from "../../../ui/records/canvas/link-card";
import type { CanvasProps } from "../../../ui/records/canvas/types";
import { VIDEO_EMBED_ORIGIN } from "../../../ui/results/media/origins";
import { useCanvasEditor } from "../board/editor-context";
import { canvasCardPresentationForViewport } from "../board/presentation";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { Icon } from "../palettes/icon";
import { CanvasNodeShell } from "../palettes/node-shell";
import { fitAction, removeAction } from "./node-actions";
import "./nodes.css";

/**
 * An address of the web, with a player for videos. To look at a canvas tells nobody of it: the video's site learns of it
 * only when somebody wants to see the video.
 */
export function LinkCardNode({ data, width = 0, height = 0 }: CanvasNodeComponentProps) {
  const isShared = useCanvasEditor().data.workspaceContext.kind === "shared-workspace";
  const { address, title, isVideo } = readLinkCard(data.props, isShared);
  const { titleOnly } = canvasCardPresentationForViewport({ width, height, zoom: data.viewportZoom });
  const open = () => void openExternalLink(address);
  // Empty in a shared workspace, which takes away the play button and the player together and
  // leaves the plain link.
  const videoId = isVideo && !isShared ? canvasVideoIdFromUrl(address) : "";
  // Holds the id and not a yes or no: when the card's address changes to another video, the ids
  // differ and the button returns. Zooming out to the title drops the player but keeps this id, so
  // it comes back without a second press.
  const [playedId, play] = useState("");
  return (
    <CanvasNodeShell
      nodeType={LINK_CARD_NODE}
      nodeData={data}
      className={`canvas-link-card${titleOnly ? " is-card-title-only" : ""}`}
      actions={[
        fitAction(data),
        address !== "" && { key: "open", title: "Open link", icon: <Icon name="open-outside" />, onClick: open },
        removeAction(data),
      ]}
    >
      <div className="canvas-item-card-title">{title}</div>
      {!titleOnly && <div className="canvas-item-card-type">{isVideo ? "YouTube" : "Web link"}</div>}
      {titleOnly ? null : videoId && videoId === playedId ? (
        <iframe
          className="canvas-link-embed nodrag nowheel"
          src={`${VIDEO_EMBED_ORIGIN}/embed/${encodeURIComponent(videoId)}`}
          title={title || "YouTube preview"}
          loading="lazy"
          referrerPolicy="strict-origin-when-cross-origin"
          allow="accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share"
          allowFullScreen
        />
      ) : address ? (
        <a
          className="canvas-link-fallback nodrag nowheel"
          href={address}
          onClick={(event) => {
            // The browser would otherwise follow the `href` as well, and the click would go on to
            // the card around the link.
            event.preventDefault();
            event.stopPropagation();
            open();
          }}
        >
          {address}
        </a>
      ) : (
        <span className="canvas-link-fallback">Link unavailable</span>
      )}
      {!titleOnly && videoId && videoId !== playedId && (
        <button
          type="button"
          className="canvas-link-play kit-button kit-button--secondary kit-button--small nodrag"
          onClick={() => play(videoId)}
        >
          Play video
        </button>
      )}
    </CanvasNodeShell>
  );
}

/** What a card says of its link. In a shared workspace, an address that nobody should follow is none. */
export function readLinkCard(props: CanvasProps, isShared: boolean) {
  // A blank `url` counts as missing, so the one inside `target` gets its turn.
  const given = textOf(props["url"]) || textOf(asPlainObject(props["target"])["url"]);
  // Outside shared workspaces the address stays as it was written, apart from the trimming.
  const address = isShared ? (filterUntrustedAddress(normalizeLinkAddress(given)) ?? "") : given;
  // A stored provider wins over the one found from the address.
  const provider = textOf(props["provider"]) || providerForUrl(address);
  return { address, title: textOf(props["title"]) || address, isVideo: provider === "youtube" };
}

/** The video that an address leads to; empty for any other page. */
export function canvasVideoIdFromUrl(address: string): string {
  return parseYouTubeUrl(address)?.videoId ?? "";
}

/**
 * Anything but a string reads as empty, which lets the callers chain their fallbacks with `||`.
 */
function textOf(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
