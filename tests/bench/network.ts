import { execFile } from 'node:child_process'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { parseProxyText } from '#main/base/http'
import { startTarget } from '#main/base/http/testing'
import { startSocks } from '#main/programs/network/testing'
import { startForwarder } from '../../src/main/programs/network/tunnels/forwarder.ts'
import { atLeastTimes, benchmark, sideBySide } from './support/measure.ts'

const MEGABYTES = 200
const ROUNDS = 5
const PORT = 19_873

await benchmark(async (atEnd) => {
  const piece = Buffer.alloc(1024 * 1024, 'x')
  const target = await startTarget((_asked, response) => Readable.from(Array(MEGABYTES).fill(piece)).pipe(response))
  atEnd(target.close)
  const socks = await startSocks()
  atEnd(socks.stop)
  const forwarder = await startForwarder(parseProxyText(socks.link).entries[0]!, PORT)
  atEnd(forwarder.stop)

  async function download(...way: string[]) {
    const args = ['-sf', '-o', '/dev/null', '-w', '%{size_download} %{time_total}', '--noproxy', '', ...way, target.url]
    const [bytes, seconds] = (await promisify(execFile)('curl', args)).stdout.split(' ').map(Number)
    if (bytes !== MEGABYTES * piece.length) throw new Error(`${bytes} bytes arrived`)
    return MEGABYTES / seconds!
  }
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  const speeds = await sideBySide(
    ROUNDS,
    () => download('-p', '-x', `http://127.0.0.1:${PORT}`),
    () => download('-x', socks.link),
  )
  return [
    {
      what: 'Download through the forwarder',
      unit: 'MB/s',
      peer: 'straight through the proxy',
      ...speeds,
      aim: atLeastTimes(0.8),
    },
    { what: 'The process is held up meanwhile (99%)', unit: 'ms', ours: delays.percentile(99) / 1e6 },
  ]
})
