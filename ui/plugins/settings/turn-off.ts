/** What is asked before the package of a plug-in is turned off, from wherever that is. */
export function packageTurnOff(name: string) {
  return {
    heading: `Turn off ${name} on this device?`,
    message: "Its views close, and what it adds to Quimbel is gone until you turn it on again. Its settings stay.",
    confirmText: "Turn off",
    cancelText: "Cancel",
    danger: true,
  };
}
