import { startExecutor } from '#executor/runtime'

await startExecutor()
