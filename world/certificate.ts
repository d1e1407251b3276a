/*
 * Makes a self-signed certificate by putting its DER bytes together, as node:crypto makes keys and
 * signatures but issues no certificates. Small helpers wrap bytes in a tag and a length, and nest
 * into the structure of X.509. The content is signed with the key that it names, and both come
 * back as PEM text.
 */
import { generateKeyPairSync, randomBytes, sign } from "node:crypto";

// The few pieces of ASN.1 that an X.509 certificate is made of.
function der(tag: number, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  // Lengths below 128 take one byte; longer ones follow a byte that counts theirs. 300 becomes
  // 0x82, 1, 44. Two bytes end at 65535.
  const length =
    body.length < 128
      ? [body.length]
      : body.length < 256
        ? [0x81, body.length]
        : [0x82, body.length >> 8, body.length & 255];
  return Buffer.concat([Buffer.from([tag, ...length]), body]);
}
const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const integer = (bytes: Buffer) => der(0x02, bytes);
/**
 * The leading zero says that no bits of the last byte are unused.
 */
const bits = (bytes: Buffer) => der(0x03, Buffer.from([0]), bytes);
const utcTime = (text: string) => der(0x17, Buffer.from(text));

const ecdsaWithSha256 = sequence(der(0x06, Buffer.from("2a8648ce3d040302", "hex")));
const commonName = der(0x06, Buffer.from("550403", "hex"));

/** A certificate that nobody vouches for, for browsers told to accept any; made anew for every run. */
export function makeCertificate(): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  // Stands below as issuer and as subject, which makes the certificate self-signed.
  const name = sequence(der(0x31, sequence(commonName, der(0x0c, Buffer.from("the world in small")))));
  // The leading 1 keeps the number positive whatever the random bytes are.
  const serial = Buffer.concat([Buffer.from([1]), randomBytes(8)]);
  const content = sequence(
    integer(serial),
    ecdsaWithSha256,
    name,
    sequence(utcTime("200101000000Z"), utcTime("491231235959Z")),
    name,
    publicKey.export({ type: "spki", format: "der" }),
  );
  const certificate = sequence(content, ecdsaWithSha256, bits(sign("sha256", content, privateKey)));
  const base64 = certificate.toString("base64").replace(/.{64}/g, "$&\n");
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${base64}\n-----END CERTIFICATE-----\n`,
  };
}
