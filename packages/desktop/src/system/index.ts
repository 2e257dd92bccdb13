export { createSystemServices } from "./create-system-services";
