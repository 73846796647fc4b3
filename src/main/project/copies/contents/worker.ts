// A thread for what takes long in the folders of a copy.

import { answerCall } from '#main/base/timing'
import { treeCalls } from './tree-calls.ts'

await answerCall(treeCalls)
