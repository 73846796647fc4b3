import type { Duplex } from 'node:stream'

/** `adb push`: requests of four letters and a number, which is the length of what follows. */
export function receiveFiles(stream: Duplex, onFile: (path: string, content: Buffer) => void) {
  let bytes = Buffer.alloc(0)
  let path = ''
  let content: Buffer[] = []
  const answer = (id: string, ...numbers: number[]) => {
    const reply = Buffer.alloc(4 + numbers.length * 4)
    reply.write(id)
    for (const [index, number] of numbers.entries()) reply.writeUInt32LE(number, 4 + index * 4)
    stream.write(reply)
  }
  stream.on('data', (piece: Buffer) => {
    bytes = Buffer.concat([bytes, piece])
    while (bytes.length >= 8) {
      const id = bytes.toString('latin1', 0, 4)
      // The number of DONE is a time.
      const end = 8 + (id === 'DONE' ? 0 : bytes.readUInt32LE(4))
      if (bytes.length < end) return
      const data = Buffer.from(bytes.subarray(8, end))
      bytes = bytes.subarray(end)
      if (id === 'STAT') answer('STAT', 0, 0, 0)
      if (id === 'SEND') path = data.toString().replace(/,\d+$/, '')
      if (id === 'DATA') content.push(data)
      if (id === 'DONE') {
        onFile(path, Buffer.concat(content))
        content = []
        answer('OKAY', 0)
      }
      if (id === 'QUIT') stream.end()
    }
  })
}
