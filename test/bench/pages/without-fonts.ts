/** For esbuild: what is measured needs no fonts. */
export const withoutFonts = { ".woff2": "empty", ".woff": "empty", ".ttf": "empty" } as const;
