import type { PluginActivationApiV1 } from "../../../../ui/plugins/plugin-api/records/native-api";

export { PLUGIN_HOST_API_VERSION } from "../../../../ui/plugins/plugin-api/records/constants";
export type { ContributionDeclaration as CommandDeclaration } from "../../../../ui/plugins/plugin-api/records/contributions";
export type { JobDeclaration } from "../../../../ui/plugins/plugin-api/records/jobs";
export {
  LivePluginContractError,
  parseLivePluginContentV1,
} from "../../../../ui/plugins/plugin-api/records/live-content";
export { type PluginManifestV2, validatePluginManifestV2 } from "../../../../ui/plugins/plugin-api/records/manifest";
export { PLUGIN_MANIFEST_JSON_SCHEMA } from "../../../../ui/plugins/plugin-api/records/manifest-schema";
export type {
  Disposable,
  PluginComponent,
  PluginMethods,
  PluginNoteEditor,
} from "../../../../ui/plugins/plugin-api/records/method-types";
export type {
  PluginAssetDto,
  PluginJobReason,
  PluginJobRunContext,
  PluginNetworkRequestDto,
  PluginNetworkResponseDto,
  PluginNotePropertiesDto,
  PluginPropertyMutationResult,
  PluginPropertyValueLookupPage,
  PluginSearchPageDto,
} from "../../../../ui/plugins/plugin-api/records/method-values";
export { PLUGIN_METHODS } from "../../../../ui/plugins/plugin-api/records/methods";
export type {
  NativePluginModule,
  PluginActivationApiV1,
  PluginStorageApi,
  PluginViewContext as NativePluginViewContext,
  PluginViewInstance,
} from "../../../../ui/plugins/plugin-api/records/native-api";
export { validateInstalledPluginPayload } from "../../../../ui/plugins/plugin-api/records/payload";
export type { JsonValue } from "../../../../ui/plugins/plugin-api/records/shapes";

/**
 * The application as a native plug-in sees it whose manifest asks for everything that it uses. What it didn't ask for is
 * absent at run time: `PluginActivationApiV1` tells of each member whether that can happen.
 */
export type NativePluginApiV1 = Required<PluginActivationApiV1>;
export type * from "./live";
