/**
 * Hands on what the build sets as constants to import.
 */
export const BUILD_ID: string = __BUILD_ID__;
export const BUILD_DATE: string = __BUILD_DATE__;
export const APP_VERSION: string = __APP_VERSION__;
