const KIBIBYTE = 2 ** 10;
const MEBIBYTE = 2 ** 20;

/** How much one request of a plug-in may carry. The interface and the host each hold to it. */
export const PLUGIN_NETWORK_LIMITS = Object.freeze({
  headerItems: 32,
  headerBytes: 16 * KIBIBYTE,
  requestBodyBytes: 10 * MEBIBYTE,
  transferBytes: 10 * MEBIBYTE,
  decodedResponseBytes: 10 * MEBIBYTE,
});
