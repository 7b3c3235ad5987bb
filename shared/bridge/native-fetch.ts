/**
 * Shapes of what the host fetches for the page: images as bytes, pages as text, captions by video
 * id or track address. Caption `data` is `unknown`, so its reader must check it.
 */
export interface FetchedImage {
  readonly bytes: Uint8Array;
  readonly contentType: string;
}

export interface FetchedPage {
  readonly html: string;
  /** The address that answered in the end, after redirects. */
  readonly url: string;
}

export type CaptionRequest =
  { readonly kind: "player"; readonly videoId: string } | { readonly kind: "track"; readonly url: string };

export interface CaptionResponse {
  readonly data: unknown;
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly url: string;
}
