/** Features that no other one builds on. A new one is a line here, and joins the others in its own file. */
export { wireToolServers } from "./tool-servers";
export { wireForks } from "./forks";
export { wireSuggestions } from "./suggestions";
export { wireInspection } from "./inspection";
export { wirePictures } from "./pictures";
export { wireVisualizations } from "./visualizations";
export { wireBackup } from "./backup";
export { wireBrowser } from "./browser";
export { wireTerminals } from "./terminals";
export { wireUpdates } from "./updates";
export { wireFeedback } from "./feedback";
export { wireCore } from "./core";
export { wireAccount } from "./account";
