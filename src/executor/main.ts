import { startExecutor } from '#executor/runtime'
import { takeOwnName } from '#shared/platform'

takeOwnName()
await startExecutor()
