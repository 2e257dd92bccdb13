export { createSystemServices, type SystemParts } from "./create-system-services";
