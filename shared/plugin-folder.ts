/** Every personal plug-in has a directory of its own in this folder of the vault, with its manifest at the top. */
export const PLUGIN_FOLDER = ".quimbel/plugins";
