import type { PluginActivationApiV1 } from "../../../../ui/records/plugin-api/native-api";

export { PLUGIN_HOST_API_VERSION } from "../../../../ui/records/plugin-api/constants";
export type { ContributionDeclaration as CommandDeclaration } from "../../../../ui/records/plugin-api/contributions";
export type { JobDeclaration } from "../../../../ui/records/plugin-api/jobs";
export {
  LivePluginContractError,
  parseLivePluginContentV1,
} from "../../../../ui/records/plugin-api/live-content";
export { type PluginManifestV2, validatePluginManifestV2 } from "../../../../ui/records/plugin-api/manifest";
export { PLUGIN_MANIFEST_JSON_SCHEMA } from "../../../../ui/records/plugin-api/manifest-schema";
export type {
  Disposable,
  PluginComponent,
  PluginMethods,
  PluginNoteEditor,
} from "../../../../ui/records/plugin-api/method-types";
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
} from "../../../../ui/records/plugin-api/method-values";
export { PLUGIN_METHODS } from "../../../../ui/records/plugin-api/methods";
export type {
  NativePluginModule,
  PluginActivationApiV1,
  PluginStorageApi,
  PluginViewContext as NativePluginViewContext,
  PluginViewInstance,
} from "../../../../ui/records/plugin-api/native-api";
export { validateInstalledPluginPayload } from "../../../../ui/records/plugin-api/payload";
export type { JsonValue } from "../../../../ui/records/plugin-api/shapes";

/**
 * The application as a native plug-in sees it whose manifest asks for everything that it uses. What it didn't ask for is
 * absent at run time: `PluginActivationApiV1` tells of each member whether that can happen.
 */
export type NativePluginApiV1 = Required<PluginActivationApiV1>;
export type * from "./live";
