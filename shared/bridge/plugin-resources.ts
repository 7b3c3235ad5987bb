/** A file of a plug-in that the window has checked, byte by byte. */
export interface PluginResource {
  /** Ends its address, so that people can tell files apart in the tools for developers. */
  readonly name: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

export interface PluginResourcesBridge {
  /** Serves the file from memory until it is withdrawn or the page goes, and gives its address. */
  serve(resource: PluginResource): Promise<string>;
  withdraw(address: string): Promise<void>;
}

/** Where the window finds them. No other address begins like this. */
export const PLUGIN_RESOURCES_PATH = "/plugin-resources/";
