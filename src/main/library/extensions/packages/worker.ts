// A thread for one check of an extension.

import { answerCall } from '#main/base/timing'
import { checks } from './checks.ts'

await answerCall(checks)
