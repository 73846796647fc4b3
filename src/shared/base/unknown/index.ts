export { isRecord, messageOf, objectIn, parsedOrNothing, stackOf } from './unknown.ts'
