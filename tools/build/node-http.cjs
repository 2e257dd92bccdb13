/* global module, process */
module.exports = process.getBuiltinModule("node:http");
