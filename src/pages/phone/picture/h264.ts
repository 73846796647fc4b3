import { findSps } from '#shared/h264'
import type { PhoneFrame } from '#shared/phone'

type Coded = PhoneFrame & { kind: 'h264' }

/** What every phone can encode, for settings that don't name their codec. */
const BASELINE = 'avc1.42E01F'

/** The codec's name in a browser: the profile, its constraints and its level, as the stream's settings give them. */
export const codecString = (sps: Uint8Array): string =>
  `avc1.${[...sps.subarray(1, 4)].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`

/** A third of a second: a machine that is further behind would only fall back more. */
const MOST_WAITING = 10

export interface PictureDecoder {
  take(frame: PhoneFrame): void
}

interface DecoderDeps {
  /** Takes the picture over, and closes it. */
  draw(picture: VideoFrame): void
  /** The decoder needs settings and a key frame, and the phone sends both only when it is asked. */
  onLost(): void
  /** This browser has no decoder for such streams. */
  onUnsupported(): void
}

function joined(config: Uint8Array, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(config.length + data.length)
  bytes.set(config)
  bytes.set(data, config.length)
  return bytes
}

/** Decodes an Android phone's stream. Until there are settings and a key frame, it drops what comes. */
export function createH264Decoder({ draw, onLost, onUnsupported }: DecoderDeps): PictureDecoder {
  let decoder: VideoDecoder | undefined
  let codec = ''
  let awaitsKey = true

  function close() {
    if (decoder && decoder.state !== 'closed') decoder.close()
    decoder = undefined
    codec = ''
  }

  function configure(config: Uint8Array) {
    awaitsKey = true
    const sps = findSps(config)
    const named = sps ? codecString(sps) : BASELINE
    if (decoder?.state === 'configured' && named === codec) return
    close()
    const fresh = new VideoDecoder({
      output: draw,
      error(error) {
        console.error('[phone] картинка не декодируется:', error)
        if (decoder !== fresh) return
        close()
        void VideoDecoder.isConfigSupported({ codec: named }).then(({ supported }) =>
          supported ? onLost() : onUnsupported(),
        )
      },
    })
    fresh.configure({ codec: named, optimizeForLatency: true })
    decoder = fresh
    codec = named
  }

  return {
    take(frame) {
      const { config, data, key, pts } = frame as Coded
      if (config) configure(config)
      if (!decoder || (awaitsKey && !key)) return
      if (decoder.decodeQueueSize > MOST_WAITING) {
        close()
        return onLost()
      }
      awaitsKey = false
      try {
        const type = key ? 'key' : 'delta'
        decoder.decode(new EncodedVideoChunk({ type, timestamp: pts, data: config ? joined(config, data) : data }))
      } catch {
        // The decoder refuses a frame whose predecessor is missing; the phone's next key frame may be ten seconds away.
        awaitsKey = true
        onLost()
      }
    },
  }
}
