import type { DeepLRequest } from "../ai/deepl-request";

export interface DeepLReply {
  readonly ok: boolean;
  readonly status: number;
  readonly statusText: string;
  /** The body as text. */
  readonly data: string;
}

export interface DeepLBridge {
  /** DeepL answers no page of a browser, so the host asks. */
  request(request: DeepLRequest): Promise<DeepLReply>;
}
