export { ChannelsTab } from "./channels-tab";
