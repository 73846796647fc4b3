export { ExecutionCoordinator, ExecutionRejectedError, type OperationHandler } from './coordinator.ts'
export { ExecutionServer } from './server.ts'
export { ExecutionStore, MOST_JSON } from './store.ts'
