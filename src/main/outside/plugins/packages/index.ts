export { createPluginChanges, withoutPackage } from "./changes";
export { createPluginLibrary, type Plugin, type PluginLibrary } from "./library";
export { ICON_TYPES, isContributionId, isPluginId, normalizeScopePrefix } from "./manifest";
export { readPackageFile, type PackageContent, type PluginPackage } from "./package-folder";
export { createPluginRegistry, isPagePreference } from "./registry";
