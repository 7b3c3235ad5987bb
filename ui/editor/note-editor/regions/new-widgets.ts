/*
 * Builds the widget records that fill region slots. Each factory passes through newWidget, which
 * gives the record a fresh id beside its type and props. An address is classified first and
 * becomes a video or a link; an image file is named in a dialog and saved, and its widget is made
 * from the path that saving returned. Nothing here puts a widget into a slot.
 */
import { classifyMediaUrl } from "../../../note/links/media-url";
import { AGGREGATE_WIDGET, IMAGE_WIDGET, type RegionWidgetType } from "../../../records/editor/constants";
import { freshBlockId } from "../../../records/editor/ids";
import type { RegionWidget } from "../../../records/editor/regions";
import { showImageNameDialog } from "../../kit/paste/image-name-dialog";
import { saveNewFile } from "../../kit/paste/insert-images";
import { getExtensionFromMime } from "../../kit/paste/transfers";
import { editorVault } from "../../kit/state-values";
import type { RegionSlotContext } from "./contracts";

/**
 * The id is new on every call, so two widgets with the same props stay distinct where drawings are
 * kept by widget id.
 */
function newWidget(type: RegionWidgetType, props: RegionWidget["props"]): RegionWidget {
  return { id: freshBlockId("widget"), type, props };
}

export const imageWidget = (path: string) => newWidget(IMAGE_WIDGET, { path });
export const drawingWidget = (noteId: string) => newWidget("drawing", { noteId });
export const searchWidget = (search: object) => newWidget("search", { search });
export const aggregateWidget = (aggregate: object) => newWidget(AGGREGATE_WIDGET, { aggregate });

/** What shows an address best: a video, a post, or a link. */
export function widgetFromUrl(url: string): RegionWidget {
  const media = classifyMediaUrl(url);
  if (media?.type === "youtube") return newWidget("video", { url, videoId: media.id, start: media.start });
  if (media?.type === "tweet") {
    return newWidget("link", { url, provider: "x", tweetId: media.id, title: "X post" });
  }
  return newWidget("link", { url, provider: "link", title: url });
}

/** Stores an image for a note. Null when the person gave it no name. */
export async function saveRegionImage(file: File, { view, noteId }: RegionSlotContext): Promise<RegionWidget | null> {
  // Colons and dots become hyphens and the milliseconds are cut: 2024-05-06T07:08:09.123Z gives
  // 2024-05-06T07-08-09.
  const time = new Date().toISOString().replace(/[:.]/g, "-").slice(0, 19);
  const name = await showImageNameDialog(null, `region-${time}`, getExtensionFromMime(file.type));
  if (name === null) return null;
  return imageWidget((await saveNewFile(view.state.facet(editorVault), name, file, noteId)).path);
}
