// For tests with a document, to be imported first: it brings its own kind of bytes, which the check of signatures
// doesn't know.
const { encode } = TextEncoder.prototype;
TextEncoder.prototype.encode = function (text) {
  return Uint8Array.from(encode.call(this, text));
};
