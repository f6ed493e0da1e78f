import vue from 'eslint-plugin-vue';
import prettier from 'eslint-config-prettier';
import tseslint from 'typescript-eslint';

// What may import what is the business of scripts/rooms.mjs.
export default tseslint.config(
    { ignores: ['dist/**', 'node_modules/**'] },
    ...tseslint.configs.recommended,
    ...vue.configs['flat/recommended'],
    {
        files: ['**/*.ts', '**/*.vue'],
        languageOptions: {
            parserOptions: { parser: tseslint.parser, project: './tsconfig.json', extraFileExtensions: ['.vue'] },
        },
        rules: {
            '@typescript-eslint/no-floating-promises': 'error',
            '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: { arguments: false, attributes: false } }],
            '@typescript-eslint/no-unused-vars': [
                'error',
                { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' },
            ],
            '@typescript-eslint/consistent-type-imports': 'error',
            'no-console': 'error',
            eqeqeq: ['error', 'always', { null: 'ignore' }],
            'vue/multi-word-component-names': 'off',
            'vue/require-default-prop': 'off', // an optional property's type already says that it may be absent
        },
    },
    { files: ['**/*.test.ts', 'test/**/*.ts', 'bench/**/*.ts'], rules: { 'no-console': 'off' } },
    {
        rules: {
            'no-restricted-syntax': [
                'error',
                {
                    selector: 'ImportSpecifier[imported.name=cpSync]',
                    message: 'It can end the process on Windows: use copyFileSync, or copyFolder of scripts/copy.mjs.',
                },
            ],
        },
    },
    // Texts of devices are never markup.
    { rules: { 'vue/no-v-html': 'error' } },
    { files: ['src/PageCommon/Kit/KitProse.vue'], rules: { 'vue/no-v-html': 'off' } },
    prettier,
);
