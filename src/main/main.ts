import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { runMain } from '#main/app/start'
import { takeOwnName } from '#shared/platform'

takeOwnName()
void runMain(dirname(fileURLToPath(import.meta.url)))
