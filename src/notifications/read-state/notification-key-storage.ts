/** Where the device keeps the key that a person's notifications are read with, among its secrets. */
export const notificationKeyStorageKey = (pubkey: string) => `notifications_nsec:${pubkey}`;
