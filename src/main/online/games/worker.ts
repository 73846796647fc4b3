// A thread for one move of a bot: the strongest ones think for up to a second, in which no key would be heard.

import { parentPort, workerData } from 'node:worker_threads'
import { botMove } from '#shared/online/games'

parentPort?.postMessage(botMove(workerData))
