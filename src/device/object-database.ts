import { type DBSchema, type IDBPDatabase, openDB, unwrap, wrap } from "idb";

interface ObjectDatabaseOptions<Schema extends DBSchema> {
  name: string;
  version: number;
  /** Brings a new or older database to this version. */
  upgrade: (database: IDBPDatabase<Schema>, oldVersion: number) => void;
  /** What the caller reads when another window's older connection keeps this version from opening. */
  blockedMessage?: string;
}

/** Some browsers leave an opening without any answer; whoever waits for it must go on. */
const LONGEST_OPENING_MS = 10_000;

/** Not opened so far: the browser is slow, or another window is in the way. */
export class DatabaseNotOpenYetError extends Error {
  constructor(
    message: string,
    /** Settles when the browser has answered: then it is worth another try. */
    readonly answered: Promise<void>,
  ) {
    super(message);
  }
}

const unfinished = new Set<IDBTransaction>();

function rememberTransactions(database: IDBDatabase): void {
  const begin = database.transaction.bind(database);
  database.transaction = (...options) => {
    const transaction = begin(...options);
    unfinished.add(transaction);
    const forget = () => unfinished.delete(transaction);
    wrap(transaction).done.then(forget, forget);
    return transaction;
  };
}

/**
 * For a page that is left and kept for the way back. Safari keeps its transactions as they are, and every other page would
 * wait for these. So they end as they do when a page is thrown away.
 */
export function abortTransactions(): void {
  for (const transaction of unfinished) {
    try {
      transaction.abort();
    } catch {} // it is being committed
  }
}

/** Opens an object database; the caller closes it. */
export function openObjectDatabase<Schema extends DBSchema>({
  name,
  version,
  upgrade,
  blockedMessage = `The database "${name}" is blocked by another window.`,
}: ObjectDatabaseOptions<Schema>): Promise<IDBPDatabase<Schema>> {
  return new Promise((resolve, reject) => {
    let refused = false;
    const refuse = (message: string) => {
      refused = true;
      reject(new DatabaseNotOpenYetError(message, answered));
    };
    const opening = openDB<Schema>(name, version, { upgrade, blocked: () => refuse(blockedMessage) });
    const tooLate = setTimeout(() => refuse(`The database "${name}" does not answer.`), LONGEST_OPENING_MS);
    opening.finally(() => clearTimeout(tooLate)).catch(() => {});
    const answered = opening.then((database) => {
      // A window with a newer build wants to upgrade; it must not wait until this one is closed.
      database.addEventListener("versionchange", () => database.close());
      if (refused) database.close();
      else {
        rememberTransactions(unwrap(database));
        resolve(database);
      }
    }, reject);
  });
}

/**
 * One connection, opened at first use and shared from then on. A failed opening and a connection that was
 * closed meanwhile are forgotten, so the next use tries again.
 */
export function sharedObjectDatabase<Schema extends DBSchema>(
  options: ObjectDatabaseOptions<Schema>,
): () => Promise<IDBPDatabase<Schema>> {
  let opening: Promise<IDBPDatabase<Schema>> | undefined;
  const forget = () => {
    opening = undefined;
  };
  return () => {
    if (opening === undefined) {
      opening = openObjectDatabase(options);
      opening.then((database) => {
        database.addEventListener("versionchange", forget);
        database.addEventListener("close", forget); // the browser ended the connection
      }, forget);
    }
    return opening;
  };
}
