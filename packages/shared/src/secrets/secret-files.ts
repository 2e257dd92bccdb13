const DATA = String.raw`(json|ya?ml|toml|ini|conf|cfg|properties|xml|txt|csv)`;

const SECRET_FILES = new RegExp(
  [
    // Examples that only show which settings there are hold none.
    String.raw`\.env(rc)?(?!.*\.(example|sample|template|dist)$)(\..*|-.*|_.*)?`,
    String.raw`.+\.(pem|key|p12|pfx|ppk|keystore|jks|kdbx)`,
    String.raw`id_(rsa|dsa|ecdsa|ed25519)(?!.*\.pub$).*`,
    String.raw`(credentials?|secrets?)([-_.].+)?\.${DATA}`,
    String.raw`credentials|secret\.key|\.(netrc|pgpass|htpasswd|git-credentials)`,
  ]
    .map((name) => `^(?:${name})$`)
    .join("|"),
  "i",
);

/** By its name alone: a file in which people keep keys, passwords or what they sign in with. Takes a path too. */
export const isSecretFile = (path: string): boolean => SECRET_FILES.test(path.replace(/^.*[\\/]/s, ""));
