export { accountsFor, defaultAccountId, useNetSnapshot } from './store.ts'
