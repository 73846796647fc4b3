// Probes one server in a process of its own: the client is large, and nobody knows what the server answers. The process
// lives as long as the application listens to it; when that stops, it ends the server and itself.

import { messageOf } from '#shared/base'
import { type ProbeRequest, type ProbeResult, probeMcp } from './probe.ts'

export type ProbeAnswer = { result: ProbeResult } | { error: string }

const unheard = new AbortController()
process.once('disconnect', () => unheard.abort())

process.once('message', async (request: ProbeRequest) => {
  const answer: ProbeAnswer = await probeMcp(request, unheard.signal).then(
    (result) => ({ result }),
    (error) => ({ error: messageOf(error) }),
  )
  if (process.connected) process.send?.(answer, () => process.exit())
  else process.exit()
})
