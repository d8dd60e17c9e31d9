module.exports = (api) => {
  api.cache(true);
  return {
    presets: [require('expo/internal/babel-preset')],
    plugins: ['./plugins/single-icons.cjs'],
    overrides: [
      {
        test: (file) => file?.endsWith('createMemoryHistory.js'),
        plugins: ['./plugins/patient-history.cjs'],
      },
    ],
  };
};
