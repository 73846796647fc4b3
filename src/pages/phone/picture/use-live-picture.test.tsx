// @vitest-environment happy-dom

import { useRef } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { PhoneFrame } from '#shared/phone'
import { useLivePicture } from './use-live-picture.ts'

const drawn = vi.hoisted((): unknown[][] => [])
vi.mock('./screen.worker.ts?worker&inline', () => ({
  default: class {
    readonly #pictures: unknown[] = []
    constructor() {
      drawn.push(this.#pictures)
    }
    postMessage(message: unknown) {
      this.#pictures.push(message)
    }
    terminate() {}
  },
}))

function Picture({ phone }: { phone: string }) {
  const place = useRef<HTMLDivElement>(null)
  useLivePicture(place, phone, 'p1')
  return <div ref={place} />
}

test('a picture of the phone that was shown before is never taken for one of the next', async () => {
  HTMLCanvasElement.prototype.transferControlToOffscreen = () => 'canvas' as never
  const phoneSubscribe = vi.fn<(key: string, id: string, on: boolean) => void>()
  const bridge = fakeBridge({ phoneSubscribe })
  const keyOf = (phone: string) => phoneSubscribe.mock.calls.find(([, id]) => id === phone)![0]
  const frameOf = (phone: string): PhoneFrame => ({ kind: 'jpeg', data: new Uint8Array([phone.length]) })
  await renderPage(<Picture phone="a" />)
  await renderPage(<Picture phone="bb" />)
  for (const phone of ['a', 'bb']) bridge.emit('onPhoneFrame', keyOf(phone), frameOf(phone))
  expect(drawn).toEqual([['canvas'], ['canvas', frameOf('bb')]])
  expect(phoneSubscribe).toHaveBeenCalledWith(keyOf('a'), 'a', false)
})
