import { BlockList, isIP } from 'node:net'

/** Connecting to an unspecified address reaches this machine too. The list also knows their forms inside IPv6. */
const THIS_MACHINE = new BlockList()
THIS_MACHINE.addSubnet('127.0.0.0', 8)
THIS_MACHINE.addSubnet('0.0.0.0', 8)
THIS_MACHINE.addSubnet('::', 127, 'ipv6')

/** Whether a connection to the address ends at a program on this machine's own loopback. */
export const isThisMachine = (address: string): boolean =>
  THIS_MACHINE.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
