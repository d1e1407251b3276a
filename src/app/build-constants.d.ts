/** Set by vite.config.ts when the client is built. */
declare const __BUILD_ID__: string;
declare const __BUILD_DATE__: string;
declare const __APP_VERSION__: string;
