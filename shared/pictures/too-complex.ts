/** Stands in for a picture that can't be drawn, wherever that would have been. */
export const TOO_COMPLEX_PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="360" height="60">
<text x="180" y="36" text-anchor="middle" font-family="sans-serif" font-size="14" fill="#888">
This picture is too complex to be shown.</text></svg>`;
