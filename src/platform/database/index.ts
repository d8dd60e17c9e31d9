export { openDatabase, removeDatabase } from './database';
export { DATABASE_IN_USE, type Database, type SqlValue } from './database.types';
