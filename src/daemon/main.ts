import { startDaemon } from '#daemon/terminals'

await startDaemon()
