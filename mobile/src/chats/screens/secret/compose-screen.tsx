export const SecretComposeScreen = () => null;
