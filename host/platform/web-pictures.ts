import { MAX_POINTS, picturePoints } from "../../shared/pictures/picture-points";
import { TOO_COMPLEX_PICTURE } from "../../shared/pictures/too-complex";
import type { PageSession } from "./page-session";

/** In elements. A browser draws so many within a moment. */
const MAX_WEIGHT = 20_000;

/** For `Fetch.enable`: pictures are held back until their content is there. */
export const PICTURE_ANSWERS = { resourceType: "Image", requestStage: "Response" } as const;

export interface PictureAnswer {
  readonly requestId: string;
  /** Only answers have them. */
  readonly responseHeaders?: readonly { readonly name: string; readonly value: string }[];
  readonly responseErrorReason?: string;
  readonly responseStatusCode?: number;
}

/**
 * Lets a picture of the web into the page unless drawing it would never end. The page can't look at it first: other
 * sites don't let it.
 */
export async function passPicture(
  page: PageSession,
  { requestId, responseHeaders = [], responseStatusCode = 200 }: PictureAnswer,
): Promise<void> {
  const isSvg = responseHeaders.some(({ name, value }) => /^content-type$/i.test(name) && /svg/i.test(value));
  if (responseStatusCode >= 300 && responseStatusCode < 400) {
    // The picture itself is to come yet.
    await page.send("Fetch.continueRequest", { requestId });
    return;
  }
  const { body, base64Encoded } = await page.send("Fetch.getResponseBody", { requestId });
  // Its parser would be read before the window opens.
  const { svgWeight } = await import("../../shared/pictures/svg-weight");
  const bytes = Buffer.from(body, base64Encoded ? "base64" : "utf8");
  if (isSvg ? (await svgWeight(bytes)) <= MAX_WEIGHT : picturePoints(bytes) <= MAX_POINTS) {
    await page.send("Fetch.continueRequest", { requestId });
    return;
  }
  await page.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: 200,
    responseHeaders: [{ name: "Content-Type", value: "image/svg+xml" }],
    body: Buffer.from(TOO_COMPLEX_PICTURE).toString("base64"),
  });
}
