// What unit tests get for `electron`: nothing. A module takes what it needs of the runtime as an argument, or its test mocks it.
export {};
