import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { leaveProgramUnit, takeOwnName } from '#shared/platform'

takeOwnName()
// Done while the rest is loaded, so that the browser of the windows already starts outside.
void leaveProgramUnit()
void import('#main/app/start').then(({ runMain }) => runMain(dirname(fileURLToPath(import.meta.url))))
