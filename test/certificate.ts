/**
 * Wraps a private key and a certificate, both kept as base64 text, in PEM markers and hands them
 * out as one pair, under the `key` and `cert` names that Node's TLS servers take as options.
 */
const KEY =
  'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg0FIf+IOy0TDs3wd3+M3PKujznYO1ZIRtDaInrw2qxG' +
  'WhRANCAASDqT2h/eSr+lfm638mCrRsS1pbQ7FIXkSDZS3Gdeizeio3lWeNP65pcTs2iJ+CGmt3vlFTGBfehvzh8SHL' +
  'ZocD';
const CERTIFICATE =
  'MIIBnjCCAUSgAwIBAgIUD0zOubmWZGhfmToi8TnaRbv5hh8wCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMY29tcGFueS' +
  '50ZXN0MCAXDTI2MTIzMTAyMTk0MloYDzIxMjYxMjA3MDIxOTQyWjAXMRUwEwYDVQQDDAxjb21wYW55LnRlc3QwWTAT' +
  'BgcqhkjOPQIBBggqhkjOPQMBBwNCAASDqT2h/eSr+lfm638mCrRsS1pbQ7FIXkSDZS3Gdeizeio3lWeNP65pcTs2iJ' +
  '+CGmt3vlFTGBfehvzh8SHLZocDo2wwajAdBgNVHQ4EFgQUySgitmImdWZse9HzREMgMCuGKOkwHwYDVR0jBBgwFoAU' +
  'ySgitmImdWZse9HzREMgMCuGKOkwDwYDVR0TAQH/BAUwAwEB/zAXBgNVHREEEDAOggxjb21wYW55LnRlc3QwCgYIKo' +
  'ZIzj0EAwIDSAAwRQIhANMuXG59pGstY2DC87HCi0Id1Rn1XJOoYbzzOza4qZ58AiAhtzEcmH/LjpBRVWo3J8rP6ZMT' +
  'w5s8XlZB8yh44/79aQ==';
/**
 * `kind` has to be the same in both markers, and the text stands between them as one long line.
 */
const pem = (kind: string, text: string) => `-----BEGIN ${kind}-----\n${text}\n-----END ${kind}-----\n`;

/** For a server that is "company.test", which exists in tests alone. */
export const COMPANY = { key: pem('PRIVATE KEY', KEY), cert: pem('CERTIFICATE', CERTIFICATE) };
