// Pauses voice notes and videos on Android when headphones are disconnected. Otherwise they would go
// on aloud. The packages that play them pause only when another app takes over the sound, so this
// takes it over like another app, and gives it back at once. Calls go on.
const { CodeGenerator, withMainActivity } = require('expo/config-plugins');

const newSrc = `
  private val unplugging = object : android.content.BroadcastReceiver() {
    override fun onReceive(context: android.content.Context, intent: android.content.Intent) {
      val audio = getSystemService(AUDIO_SERVICE) as android.media.AudioManager
      if (audio.mode != android.media.AudioManager.MODE_NORMAL) return
      audio.requestAudioFocus(
        null,
        android.media.AudioManager.STREAM_MUSIC,
        android.media.AudioManager.AUDIOFOCUS_GAIN
      )
      audio.abandonAudioFocus(null)
    }
  }

  override fun onStart() {
    super.onStart()
    val noise = android.media.AudioManager.ACTION_AUDIO_BECOMING_NOISY
    registerReceiver(unplugging, android.content.IntentFilter(noise))
  }

  override fun onStop() {
    unregisterReceiver(unplugging)
    super.onStop()
  }
`;

module.exports = (config) =>
  withMainActivity(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'quiet-unplugging',
      anchor: /class MainActivity /,
      offset: 1,
      comment: '//',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
