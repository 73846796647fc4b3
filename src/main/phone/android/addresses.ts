/** Where a phone's adb listens in a network. */
export const ADB_PORT = 5555
/** The phone's own address in the network that it makes over Bluetooth. */
export const BLUETOOTH_ADDRESS = '192.168.44.1'
