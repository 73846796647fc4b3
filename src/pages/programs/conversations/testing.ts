export { TransferHost } from './handoff/hosts.tsx'
