import { startDaemon } from '#daemon/terminals'
import { takeOwnName } from '#shared/platform'

takeOwnName()
await startDaemon()
